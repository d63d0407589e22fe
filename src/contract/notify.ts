import { asGiven, fields, push, request, text } from './channel.js';

/** Where a click on a notification leads: a view of the page, and what that view needs to know. */
export interface NotificationTarget {
  view: string;
  [detail: string]: unknown;
}

export interface NotificationInput {
  title: string;
  body: string;
  /** Comes back unchanged when the user clicks. */
  target?: unknown;
}

export const notify = {
  /** Answers whether it was shown: never while the user is looking at the workbench. */
  show: request('notify:show', fields({ title: text, body: text, target: asGiven })).as<(input: NotificationInput) => boolean>(),
  onOpen: push('notify:open').of<NotificationTarget>(),
};

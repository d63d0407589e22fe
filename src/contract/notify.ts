import { asGiven, fields, push, request, text } from './channel.js';

/** Where a click on a notification leads: a view of the page, and what that view needs. */
export interface NotificationTarget {
  view: string;
  [detail: string]: unknown;
}

export interface NotificationInput {
  title: string;
  body: string;
  /** The page gets this back when the user clicks on the notification. */
  target?: unknown;
}

export const notify = {
  /** Returns whether it was shown: it never is while the user is looking at the workbench. */
  show: request('notify:show', fields({ title: text, body: text, target: asGiven })).as<(input: NotificationInput) => boolean>(),
  onOpen: push('notify:open').of<NotificationTarget>(),
};

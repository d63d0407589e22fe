import { type Argument, push, request } from './channel.js';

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

const notification: Argument<NotificationInput> = {
  page: 'asGiven',
  main(value) {
    const { title, body, target } = Object(value) as Record<string, unknown>;
    return { title: title ? String(title) : '', body: body ? String(body) : '', target };
  },
};

export const notify = {
  /** Answers whether it was shown: never while the user is looking at the workbench. */
  show: request('notify:show', notification).as<(input: NotificationInput) => boolean>(),
  onOpen: push('notify:open').of<NotificationTarget>(),
};

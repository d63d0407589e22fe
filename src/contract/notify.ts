import { type Argument, push, request } from './channel.js';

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
  show: request('notify:show', notification).as<(input: NotificationInput) => unknown>(),
  onOpen: push('notify:open').of<unknown>(),
};

// How the lines of the channel table are written. Each area of channels has a file of its own; channels.ts joins them. A line
// names a channel, says how its arguments are converted and, by a function type, what it takes and returns.

/** The conversion of an argument in the page, before it is sent. It has a name, since the page gets the table as data. */
export type PageConversion = 'text' | 'flag' | 'number' | 'count' | 'asGiven';

/** Converts an argument in the main process, where nothing from a page is trusted to have its type. */
export interface Argument<T> {
  readonly page: PageConversion;
  readonly main: (value: unknown) => T;
}

const toText = (value: unknown) => (value ? String(value) : '');

/** Turns a missing value, null, false and zero into the empty text. */
export const text: Argument<string> = { page: 'text', main: toText };
export const textOrNothing: Argument<string | undefined> = { page: 'text', main: v => toText(v) || undefined };
export const flag: Argument<boolean> = { page: 'flag', main: Boolean };
/** NaN from the page arrives as 0, since JSON has no NaN. Other values that are no numbers become NaN, which the handler refuses. */
export const number: Argument<number> = { page: 'number', main: Number };
/** Like `number`, but the page turns a value that is not a number into 0. */
export const count: Argument<number> = { page: 'count', main: Number };
export const countOrNothing: Argument<number | undefined> = { page: 'count', main: v => Number(v) || undefined };

// These arrive unchecked. The handler must test them, whatever their type says.
/* oxlint-disable typescript/no-explicit-any */
export const record: Argument<any> = { page: 'asGiven', main: v => (typeof v === 'object' && v !== null ? v : {}) };
export const asGiven: Argument<any> = { page: 'asGiven', main: v => v };
export const textAsGiven: Argument<any> = { page: 'text', main: v => v };
export const numberAsGiven: Argument<any> = { page: 'number', main: v => v };
/** Takes a record with these fields and no others, and converts each field by its own rule. */
export const fields = <F extends { [name: string]: Argument<any> }>(of: F): Argument<Fields<F>> => ({
  page: 'asGiven',
  main(value) {
    const given = Object(value) as Record<string, unknown>;
    return Object.fromEntries(Object.entries(of).map(([name, field]) => [name, field.main(given[name])])) as Fields<F>;
  },
});
type Fields<F> = { [K in keyof F]: F[K] extends Argument<infer T> ? T : never };

type Converted<A extends readonly Argument<any>[]> = { [I in keyof A]: A[I] extends Argument<infer T> ? T : never };

/** The page asks, and gets the result or an error with the handler's sentence. */
export interface RequestLine<C extends string = string, F = (...args: any[]) => unknown> {
  readonly kind: 'invoke';
  readonly channel: C;
  readonly args: readonly Argument<any>[];
  readonly signature?: F;
}
/** The page sends something and gets nothing back. The arguments arrive as they were sent. */
export interface MessageLine<C extends string = string, F = (...args: any[]) => void> {
  readonly kind: 'send';
  readonly channel: C;
  readonly signature?: F;
}
/** The main process sends something to the page. */
export interface PushLine<C extends string = string, P = any> {
  readonly kind: 'subscribe';
  readonly channel: C;
  readonly payload?: P;
}
/* oxlint-enable typescript/no-explicit-any */

export type Line = RequestLine | MessageLine | PushLine;
export type Table = { readonly [member: string]: Line | Table };

export const request = <C extends string, A extends readonly Argument<unknown>[]>(channel: C, ...args: A) => ({
  as: <F extends (...args: Converted<A>) => unknown>(): RequestLine<C, F> => ({ kind: 'invoke', channel, args }),
});
export const message = <C extends string>(channel: C) => ({
  as: <F extends (...args: never[]) => void>(): MessageLine<C, F> => ({ kind: 'send', channel }),
});
export const push = <C extends string>(channel: C) => ({
  of: <P>(): PushLine<C, P> => ({ kind: 'subscribe', channel }),
});

export const isLine = (member: Line | Table): member is Line => typeof member.kind === 'string';

export const linesOf = (table: Table): Line[] =>
  Object.values(table).flatMap(member => (isLine(member) ? [member] : linesOf(member)));

/** The sentence for the user in an error. An error from the main process has the name of its channel in front. */
export const sentenceOf = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).replace(/^Error invoking remote method '[^']*': (Error: )?/, '');

// ---- the table as types ----

type LineIn<T> = T extends Line ? T : { [M in keyof T]: LineIn<T[M]> }[keyof T];

/** What each channel takes and returns, by its name: RequestsOf<typeof qv>['files:limits']. */
export type RequestsOf<T> = {
  [L in LineIn<T> as L extends RequestLine<infer C> ? C : never]: L extends RequestLine<string, infer F> ? F : never;
};
/** The functions of the messages, by their channels. The page does not wait for a result. */
export type MessagesOf<T> = {
  [L in LineIn<T> as L extends MessageLine<infer C> ? C : never]: L extends MessageLine<string, infer F> ? F : never;
};
export type PushesOf<T> = {
  [L in LineIn<T> as L extends PushLine<infer C> ? C : never]: L extends PushLine<string, infer P> ? P : never;
};

/** The handlers that the main process needs for a table: a function for each channel on which the page can send. */
export type HandlersOf<T> = {
  [C in keyof Heard<T>]: Heard<T>[C] extends (...args: infer A) => infer R ? (...args: A) => R | Promise<Awaited<R>> : never;
};
type Heard<T> = RequestsOf<T> & MessagesOf<T>;

type Answered<F> = F extends (...args: infer A) => infer R ? (...args: A) => Promise<Awaited<R>> : never;

/** The object that the page gets. */
export type PageSide<T> =
  T extends RequestLine<string, infer F>
    ? Answered<F>
    : T extends MessageLine<string, infer F>
      ? F
      : T extends PushLine<string, infer P>
        ? (listener: (payload: P) => void) => () => void
        : { readonly [M in keyof T]: PageSide<T[M]> };

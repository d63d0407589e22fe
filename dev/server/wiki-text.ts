import type { Html, Id } from './records.js';

// Reads the HTML of pages and comments.

const ENTITIES: Record<string, string> = { nbsp: ' ', lt: '<', gt: '>', quot: '"', '#39': "'", amp: '&' };

/** The text of a page, one line per block, for searches. */
export const plainText = (html: Html) =>
  html
    .replaceAll(/<br\s*\/?>|<\/(p|li|div|h\d|tr|pre|td|th)>/gi, '\n')
    .replaceAll(/<[^>]*>/g, '')
    .replaceAll(/&(nbsp|lt|gt|quot|#39|amp);/g, (all, name: string) => ENTITIES[name] ?? all)
    .replaceAll(/\s*\n\s*/g, '\n')
    .trim();

/** The people whom a text mentions. */
export const mentioned = (html: Html): Set<Id> =>
  new Set(
    [...html.matchAll(/<span\b[^>]*\bwkd-mention\b[^>]*>/g)].flatMap(([tag]) => {
      const id = /\bdata-user="(\d{1,15})"/.exec(tag)?.[1];
      return id === undefined ? [] : [Number(id)];
    }),
  );

/** Whether a text links to a page, embeds it or quotes from it. */
export const leadsTo = (html: Html, id: Id) => new RegExp(`\\bdata-(docref|doc)="${id}"|#/doc/${id}\\b`).test(html);

/** A part of a page that others can quote: `<section data-excerpt="name">`. */
export const excerptOf = (html: Html, name: string): Html | undefined =>
  [...html.matchAll(/<section\b[^>]*\bdata-excerpt="([^"]*)"[^>]*>(.*?)<\/section>/gs)].find(match => match[1] === name)?.[2];

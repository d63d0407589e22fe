import type { Html, Id } from '../records.js';
import type { ReviewStep, WikiPage } from './wiki.js';

/** A short form of a page. What is left out is as in a new page. */
export interface SamplePage {
  /** Pages name each other by number. */
  id: Id;
  title: string;
  icon?: string;
  /** The title of its folder, or the number of the page above it. */
  in?: string | Id;
  author: Id;
  /** Days since the last change, as all ages here. */
  age: number;
  state?: WikiPage['pub_state'];
  /** A published web page, which the app does not show. */
  web?: true;
  properties?: Record<string, string>;
  text: Html;
  /** The earlier texts, oldest first. */
  earlier?: { age: number; note: string; text: Html }[];
  /** Titles of linked tasks. */
  tasks?: string[];
  comments?: { who: Id; age: number; text: string; about?: string; resolved?: true; likes?: Id[] }[];
  actions?: { text: string; who?: Id; due?: number; done?: true }[];
  /** Who asked whom for a review, and the result. */
  review?: { age: number; who: Id; action: ReviewStep['action']; reviewer: Id; note: string }[];
  files?: { name: string; type: string; bytes: () => Buffer }[];
}

export interface SampleBook {
  id: Id;
  name: string;
  description: string;
  project_id: Id | null;
  pages: SamplePage[];
}

export const [ANN, BO, CY] = [7, 8, 9];

export const person = (id: Id, name: string) => `<span class="wkd-mention user" data-user="${id}">@${name}</span>`;
export const link = (id: Id, text: string) => `<a data-docref="${id}">${text}</a>`;
export const task = (id: Id, text: string) => `<a data-task="${id}">${text}</a>`;
export const diagram = (source: string) => `<div class="wkd-mermaid" data-src="${encodeURIComponent(source)}"></div>`;
export const formula = (tex: string) => `<div class="wkd-math" data-display="1" data-tex="${encodeURIComponent(tex)}"></div>`;
export const code = (language: string, text: string) =>
  `<pre data-lang="${language}"><code>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</code></pre>`;
/** Lines that begin with "x " are done. */
export const taskList = (...lines: string[]) =>
  `<ul>${lines
    .map(line => `<li><input type="checkbox"${line.startsWith('x ') ? ' checked' : ''}> ${line.replace(/^x /, '')}</li>`)
    .join('')}</ul>`;
export const table = ([head = [], ...rows]: string[][]) =>
  `<table><thead><tr>${head.map(cell => `<th>${cell}</th>`).join('')}</tr></thead><tbody>${rows
    .map(row => `<tr>${row.map(cell => `<td>${cell}</td>`).join('')}</tr>`)
    .join('')}</tbody></table>`;

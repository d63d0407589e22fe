/*
 * Builds the smaller wiki of the v4 sample: a book for project 11 and a depot handbook without a
 * project. As in the desktop sample, the texts are HTML put together by helpers when the module
 * loads, and pages name tasks by title.
 */
import { ANN, BO, code, diagram, link, person, taskList, table, type SampleBook } from './sample-pages.js';

/**
 * All three pages name a task from the v4 list of project 11, so a title changed there has to
 * change here too. The Kotlin lines on page 10 follow the rule above them: a scan is deleted only
 * once the server has confirmed it. In the code of page 12 the spaces line up the second column,
 * and both examples fit their rule: RX and ten digits, or twelve digits.
 */
const vega: SampleBook = {
  id: 1,
  name: 'Vega',
  description: 'Shared docs for Vega: routes, scans and the driver app.',
  project_id: 11,
  pages: [
    {
      id: 10,
      title: 'Scanning without a network',
      in: 'Driver app',
      author: BO,
      age: 0.4,
      tasks: ['Scan parcels without a network'],
      text: `<p>Cellars and lifts have no network. The app keeps every scan and sends it later.</p>
${diagram(`sequenceDiagram
  Driver->>App: scans a parcel
  App->>App: keeps the scan with its time
  App->>Server: sends all scans, once there is a network
  Server-->>App: confirms each one`)}
<h2>Rules</h2>
<ul><li>The time of the scan counts, not the time of sending: see ${link(1, 'How the map finds a van')}.</li>
<li>A scan is deleted from the phone only after the server has confirmed it.</li><li>A phone has room for 20,000 scans.</li></ul>
${code(
  'kotlin',
  `for (scan in store.unsent()) {
    if (server.send(scan).confirmed) store.delete(scan)
}`,
)}`,
      review: [{ age: 0.4, who: BO, action: 'submit', reviewer: ANN, note: 'Is “confirmed” clear enough?' }],
    },
    {
      id: 11,
      title: 'Buttons for gloves',
      in: 'Driver app',
      author: ANN,
      age: 6,
      tasks: ['Bigger buttons for gloves'],
      text: `<p>Tried with six drivers at the depot, in winter gloves.</p>
${table([
  ['Height of a button', 'Hit at the first try'],
  ['9 mm', '61 %'],
  ['12 mm', '88 %'],
  ['<strong>15 mm</strong>', '<strong>97 %</strong>'],
  ['18 mm', '97 %'],
])}
<p>15 mm it is. More only takes room from the address.</p>`,
      comments: [{ who: BO, age: 5, text: `${person(ANN, 'Ann Lee')} the night shift would like to try it too.` }],
    },
    {
      id: 12,
      title: 'Parcel numbers',
      author: BO,
      age: 3,
      state: 'draft',
      tasks: ['Parcel numbers with letters are refused'],
      text: `<p>Two carriers use letters since spring. What we have to accept:</p>
${code('plaintext', '12 digits            004512887310\n2 letters, 10 digits RX4512887310')}`,
      actions: [{ text: 'Ask both carriers for their newest list', who: ANN, due: 2 }],
    },
  ],
};

/**
 * Without a project, so its pages link to no tasks. None of the four lines of the morning list
 * begins with "x ", so all boxes start empty.
 */
const depot: SampleBook = {
  id: 2,
  name: 'Depot handbook',
  description: 'For everybody who works at a depot.',
  project_id: null,
  pages: [
    {
      id: 20,
      title: 'The morning',
      author: ANN,
      age: 25,
      text: `<p>From five to seven, in this order.</p>
${taskList('Open gates 1 to 4', 'Charge the scanners that are below half', 'Load the far routes first', 'Last van out by 7:00')}`,
    },
    {
      id: 21,
      title: 'A parcel is lost',
      author: BO,
      age: 18,
      text: `<ol><li>Look at its last scan.</li><li>Call the driver of that route.</li><li>Look under the belt. Really.</li>
<li>After two days, tell the customer and send the form to the insurance.</li></ol>`,
    },
  ],
};

/**
 * The numbers of books and pages begin again as in the desktop sample, so only one of the two can
 * be loaded at a time.
 */
export const V4_BOOKS = [vega, depot];

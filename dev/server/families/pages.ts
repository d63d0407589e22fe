/*
 * Builds the two plain HTML pages of the server, the sign-in form and a placeholder for any other
 * path, from one shared frame. Text that comes from requests or records is escaped where it is
 * inserted.
 */
import { fullName, type Account } from '../data/people.js';
import type { World } from '../world.js';

/**
 * Turns markup signs and both kinds of quotes into numeric references, such as &#60; for a
 * less-than sign, so the result also fits inside quoted attributes.
 */
const escaped = (text: string) => text.replaceAll(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`);

/**
 * Only the title is escaped here. The content goes in as markup, so callers must escape the values
 * within it.
 */
const page = (title: string, content: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escaped(title)}</title>
<style>
  :root { color-scheme: light dark }
  body { font: 14px/1.5 system-ui, sans-serif; max-width: 20rem; margin: 20vh auto; padding: 0 1rem }
  h1 { font-size: 1.2rem }
  label, input, button { display: block; width: 100%; box-sizing: border-box; font: inherit }
  input, button { margin: .25rem 0 1rem; padding: .5rem }
  small { opacity: .7 }
</style>
${content}
</html>
`;

/** `tried` is the e-mail address of a failed try. */
export function loginPage(world: World, tried?: string): string {
  // The form suggests everybody's address and starts with the failed one, or else with the first
  // person's.
  const people = [...world.people];
  const options = people.map(person => `<option value="${escaped(person.email)}">${escaped(fullName(person))}</option>`);
  return page(
    'Sign in',
    `<h1>Sign in</h1>
${tried === undefined ? '' : '<p role="alert">This e-mail address and password do not match.</p>'}
<form method="post" action="/login">
  <label>E-mail <input name="email" type="email" list="people" value="${escaped(tried ?? people[0]?.email ?? '')}"></label>
  <datalist id="people">${options.join('')}</datalist>
  <label>Password <input name="password" type="password" autofocus></label>
  <button>Sign in</button>
</form>
<small>A server for trying things out: any password will do.</small>`,
  );
}

export const webPage = (path: string, person: Account) =>
  page(
    path,
    `<h1>${escaped(path)}</h1>
<p>Signed in as ${escaped(fullName(person))}.</p>
<p>This page is a placeholder: the samples have no web app.</p>`,
  );

// The two servers. A record is its server and its id, since the same ids occur on both.
export { isV4, sourceOf, type Source } from '#contract/data.js';

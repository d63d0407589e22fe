// The two servers. Only the server and the id together identify a record, since both servers use the same ids.
export { isV4, sourceOf, type Source } from '#contract/data.js';

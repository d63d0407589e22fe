/** Answers of the wiki lie beside "success": ask with `requestApiEnvelope`. */
export const WIKI_API_BASE = '/wiki/docs/api';

export { sentenceOf } from '#contract/channel.js';

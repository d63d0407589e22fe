export { NOT_YET, sentenceOf } from '#contract/channel.js';

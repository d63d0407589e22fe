export { NOT_YET, sentenceOf } from '../../../src/contract/channel.js';

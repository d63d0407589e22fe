export { sentenceOf } from '../../../src/contract/channel.js';

// Test Lab, where QA files defects and keeps its test cases.
import { defectTools } from './defects.js';
import { testCaseTools } from './test-cases.js';

export const qualityTools = [...defectTools, ...testCaseTools];

export { TaskGitSection } from './TaskGitSection.js';

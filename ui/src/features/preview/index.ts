export { FilePreviewBody, type FilePreviewBodyProps } from './FilePreviewBody.js';

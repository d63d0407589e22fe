/*
 * Connects the page's API and file channels to the data source and the task file functions. An API
 * request loses its `file` field and takes the desktop server's address as it is at that moment,
 * while the file channels pass their arguments on unchanged.
 */
import type { Handlers } from '../../contract/channels.js';
import type { ApiRequest } from '../../contract/data.js';
import type { DataSource } from './data-source.js';
import type { TaskFiles } from './task-files.js';

export const serverHandlers = ({
  data,
  taskFiles,
  serverOrigin,
  onSignedOut,
}: {
  data: DataSource;
  taskFiles: TaskFiles;
  serverOrigin: () => string;
  onSignedOut: () => void;
}): Handlers<'api' | 'files'> => ({
  'api:request'(request) {
    const { file: _, ...call } = request as ApiRequest & { file?: unknown }; // files are uploaded by another channel, which checks them
    return data.dataRequest(serverOrigin(), call, onSignedOut);
  },

  'files:download': taskFiles.downloadTaskFile,
  'files:preview': taskFiles.previewTaskFile,
  'files:outside-picture': taskFiles.loadOutsidePicture,
  'files:limits': taskFiles.attachmentLimits,
  'files:upload': taskFiles.uploadTaskFile,
});

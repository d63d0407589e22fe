import type { ToolDefinition } from './tool.js';

export const handoffTools: ToolDefinition[] = [];

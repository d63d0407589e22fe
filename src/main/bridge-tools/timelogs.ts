import type { ToolDefinition } from './tool.js';

export const timelogTools: ToolDefinition[] = [];

import type { ToolDefinition } from './tool.js';

export const scrumTools: ToolDefinition[] = [];

import type { ToolDefinition } from './tool.js';

export const checklistTools: ToolDefinition[] = [];

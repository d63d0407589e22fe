import type { ToolDefinition } from './tool.js';

export const qualityTools: ToolDefinition[] = [];

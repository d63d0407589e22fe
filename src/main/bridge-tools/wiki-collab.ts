import type { ToolDefinition } from './tool.js';

export const wikiCollabTools: ToolDefinition[] = [];

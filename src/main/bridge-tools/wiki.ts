import type { CatalogOptions } from './catalog.js';
import type { ToolDefinition } from './tool.js';

export const wikiTools: (o: CatalogOptions) => ToolDefinition[] = () => [];

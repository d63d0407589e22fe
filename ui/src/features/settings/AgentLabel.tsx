import type { ReactNode } from 'react';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';

/** A name after the icon of its tool. The children follow the name. */
export const AgentLabel = ({ toolId, name, children }: { toolId: string; name: string; children?: ReactNode }) => (
  <span className="flex items-center gap-1.5">
    <AgentIcon id={toolId} className="size-3.5" />
    <span dir="auto" className="truncate">
      {name}
    </span>
    {children}
  </span>
);

import type { ReactNode } from 'react';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';

/** The icon and the name of a tool, followed by the children. */
export const AgentLabel = ({ toolId, name, children }: { toolId: string; name: string; children?: ReactNode }) => (
  <span className="flex items-center gap-1.5">
    <AgentIcon id={toolId} className="size-3.5" />
    <span dir="auto" className="truncate">
      {name}
    </span>
    {children}
  </span>
);

import { useState } from 'react';
import { ChartNoAxesColumn } from 'lucide-react';
import { tellPage } from '../../api/page-events.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.js';
import { writeStored } from '../../stores/stored-values.js';
import { useWorkbench } from '../../stores/workbench.js';
import { SidebarEntry } from './SidebarRow.js';
import { UsagePanel } from './UsagePanel.js';

/** The report is a mode of the Agent Board. A new board reads the mode from storage, and an open one gets an event. */
function openReport(): void {
  writeStored('qv.agentBoard.mode', 'reports');
  tellPage('qv:agent-board-mode', 'reports');
  useWorkbench.getState().openTab({ kind: 'agents' });
}

export function UsageEntry() {
  const [open, setOpen] = useState(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <SidebarEntry icon={<ChartNoAxesColumn />}>Usage</SidebarEntry>
      </PopoverTrigger>
      <PopoverContent side="top" aria-label="Usage" className="w-84">
        <UsagePanel
          onOpenReport={() => {
            setOpen(false);
            openReport();
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

import { useState } from 'react';
import { Check, ChevronsUpDown, Folder, Plus } from 'lucide-react';
import type { ProjectSummary } from '../../api/projects.js';
import { isV4 } from '../../api/source.js';
import { Badge } from '../../kit/badge.js';
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandSeparator,
} from '../../kit/command.js';
import { cx } from '../../kit/cx.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.js';
import { useMissingProjects } from '../../stores/use-missing-projects.js';
import { renewProjects } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';
import { NewProjectDialog } from './NewProjectDialog.js';
import { sidebarRow } from './SidebarRow.js';

const v4Badge = <Badge>v4</Badge>;

/** Servers number their projects on their own. */
const keyOf = ({ source, uniqId }: ProjectSummary) => `${source} ${uniqId}`;

/** The current project, and with it the server that the screens ask. */
export function ProjectPicker() {
  const project = useWorkbench(state => state.project);
  const projects = useWorkbench(state => state.projects);
  const missing = useMissingProjects();
  const setProject = useWorkbench(state => state.setProject);
  const [open, setOpen] = useState(false);
  const [creating, setCreating] = useState(false);
  const desktop = projects.filter(p => !isV4(p));
  const v4 = projects.filter(isV4);
  function openOrClose(next: boolean) {
    setOpen(next);
    if (next) renewProjects();
  }
  const itemOf = (offered: ProjectSummary) => (
    <CommandItem
      key={keyOf(offered)}
      value={keyOf(offered)}
      keywords={[offered.name, offered.shortName]}
      title={offered.name}
      onSelect={() => {
        setOpen(false);
        setProject(offered);
      }}
    >
      <span dir="auto" className="min-w-0 flex-1 truncate text-left">
        {offered.name}
      </span>
      {isV4(offered) && v4Badge}
      {project && keyOf(offered) === keyOf(project) && <Check />}
    </CommandItem>
  );
  return (
    <>
      <Popover open={open} onOpenChange={openOrClose}>
        <PopoverTrigger className={cx(sidebarRow, 'bg-raised inset-ring inset-ring-edge')}>
          <Folder className="text-muted-foreground" />
          <span dir="auto" className="min-w-0 flex-1 truncate text-left font-medium">
            {project?.name ?? 'Select a project'}
          </span>
          {isV4(project) && v4Badge}
          <ChevronsUpDown className="size-3 text-muted-foreground" />
        </PopoverTrigger>
        <PopoverContent aria-label="Projects" className="w-64">
          <Command label="Search projects" defaultValue={project ? keyOf(project) : ''}>
            <CommandInput placeholder="Search projects" />
            {missing.map(reason => (
              <p key={reason} role="status" className="px-3 pt-2 text-sm text-muted-foreground">
                {reason}
              </p>
            ))}
            <CommandEmpty>No project found.</CommandEmpty>
            <CommandList className="scroll-pb-10">
              <CommandGroup heading={v4.length > 0 ? 'Desktop server' : 'Projects'}>{desktop.map(itemOf)}</CommandGroup>
              {v4.length > 0 && (
                <>
                  <CommandSeparator />
                  <CommandGroup heading="v4 production">{v4.map(itemOf)}</CommandGroup>
                </>
              )}
              <CommandGroup className="sticky -bottom-1 -mx-1 mt-1 -mb-1 border-t bg-raised p-1">
                <CommandItem
                  keywords={['New project']}
                  onSelect={() => {
                    setOpen(false);
                    setCreating(true);
                  }}
                >
                  <Plus />
                  New project
                </CommandItem>
              </CommandGroup>
            </CommandList>
          </Command>
        </PopoverContent>
      </Popover>
      <NewProjectDialog open={creating} onOpenChange={setCreating} />
    </>
  );
}

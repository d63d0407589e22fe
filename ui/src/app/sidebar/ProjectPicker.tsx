/*
 * Shows the current project in the sidebar and lets the user choose another from a menu grouped by
 * server. The project and the list live in the workbench store, and opening the menu renews the
 * list. A choice travels as a key of source and id, is turned back into a project, and is put into
 * the store, after which the focus returns to where it was before. The dialog for a new project
 * stands beside the menu and not inside it, so it stays when the menu closes.
 */
import { useRef, useState } from 'react';
import { ChevronsUpDown, Folder, Plus } from 'lucide-react';
import type { ProjectSummary } from '../../api/projects.js';
import { isV4 } from '../../api/source.js';
import { Badge } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { afterFocusReturn } from '../../kit/focus-return.js';
import { Menu } from '../../kit/menu.js';
import { useMissingProjects } from '../../stores/use-missing-projects.js';
import { renewProjects } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';
import { NewProjectDialog } from './NewProjectDialog.js';
import { sidebarRow } from './SidebarRow.js';

/**
 * One element serves the trigger and the items; React elements are immutable, so they can share
 * it.
 */
const v4Badge = <Badge>v4</Badge>;

/** Each server has its own ids, so the same id may stand for two projects. */
const keyOf = ({ source, uniqId }: ProjectSummary) => `${source} ${uniqId}`;

/**
 * The value has to come from keyOf, like the value of the radio group, or the current project
 * would not be marked.
 */
const ProjectItem = ({ project }: { project: ProjectSummary }) => (
  <Menu.RadioItem value={keyOf(project)} title={project.name} hint={isV4(project) && v4Badge}>
    {project.name}
  </Menu.RadioItem>
);

/** Chooses the current project, and with it the server for the screens. */
export function ProjectPicker() {
  const project = useWorkbench(state => state.project);
  const projects = useWorkbench(state => state.projects);
  // Texts that explain why projects are absent, shown below the list. Each is its own React key.
  const missing = useMissingProjects();
  const setProject = useWorkbench(state => state.setProject);
  const [creating, setCreating] = useState(false);
  // A ref, because noting the element need not render anything.
  const focusBefore = useRef<HTMLElement>(null);
  const desktop = projects.filter(p => !isV4(p));
  const v4 = projects.filter(isV4);
  // Closing is ignored, or it would overwrite the noted element with one inside the menu. The
  // focus has to be noted on opening, before the menu takes it.
  function noteOpening(open: boolean): void {
    if (!open) return;
    focusBefore.current = document.activeElement as HTMLElement | null;
    renewProjects();
  }
  return (
    <>
      <Menu.Root onOpenChange={noteOpening}>
        <Menu.Trigger className={cx(sidebarRow, 'bg-raised inset-ring inset-ring-edge')}>
          <Folder className="text-muted-foreground" />
          <span dir="auto" className="min-w-0 flex-1 truncate text-left font-medium">
            {project?.name ?? 'Select a project'}
          </span>
          {isV4(project) && v4Badge}
          <ChevronsUpDown className="size-3 text-muted-foreground" />
        </Menu.Trigger>
        <Menu.Content align="start" className="w-64">
          <Menu.RadioGroup
            value={project ? keyOf(project) : ''}
            onValueChange={key => {
              // Compares whole keys. The id alone could find the project of the other server.
              setProject(projects.find(offered => keyOf(offered) === key)!);
              afterFocusReturn(() => focusBefore.current?.focus()); // a message may be waiting for its project
            }}
          >
            <Menu.Label>{v4.length > 0 ? 'Desktop server' : 'Projects'}</Menu.Label>
            {desktop.map(offered => (
              <ProjectItem key={keyOf(offered)} project={offered} />
            ))}
            {v4.length > 0 && (
              <>
                <Menu.Separator />
                <Menu.Label>v4 production</Menu.Label>
                {v4.map(offered => (
                  <ProjectItem key={keyOf(offered)} project={offered} />
                ))}
              </>
            )}
          </Menu.RadioGroup>
          {missing.map(reason => (
            <Menu.Label key={reason}>{reason}</Menu.Label>
          ))}
          <Menu.Separator />
          <Menu.Item icon={<Plus />} onSelect={() => setCreating(true)}>
            New project
          </Menu.Item>
        </Menu.Content>
      </Menu.Root>
      <NewProjectDialog open={creating} onOpenChange={setCreating} />
    </>
  );
}

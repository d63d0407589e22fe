import { useState } from 'react';
import { ChevronsUpDown, Folder, Plus } from 'lucide-react';
import type { ProjectSummary } from '../../api/projects.js';
import { isV4 } from '../../api/source.js';
import { Badge } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { Menu } from '../../kit/menu.js';
import { renewProjects } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';
import { NewProjectDialog } from './NewProjectDialog.js';
import { sidebarRow } from './SidebarRow.js';

const v4Badge = <Badge>v4</Badge>;

const ProjectItem = ({ project }: { project: ProjectSummary }) => (
  <Menu.RadioItem value={project.uniqId} title={project.name} hint={isV4(project) && v4Badge}>
    {project.name}
  </Menu.RadioItem>
);

/** The current project, and with it the server that the screens ask. */
export function ProjectPicker() {
  const project = useWorkbench(state => state.project);
  const projects = useWorkbench(state => state.projects);
  const setProject = useWorkbench(state => state.setProject);
  const [creating, setCreating] = useState(false);
  const desktop = projects.filter(p => !isV4(p));
  const v4 = projects.filter(isV4);
  const choose = (uniqId: string) => {
    const chosen = projects.find(p => p.uniqId === uniqId);
    if (chosen) setProject(chosen);
  };
  return (
    <>
      <Menu.Root onOpenChange={open => open && renewProjects()}>
        <Menu.Trigger className={cx(sidebarRow, 'bg-raised inset-ring inset-ring-edge')}>
          <Folder className="text-muted-foreground" />
          <span className="min-w-0 flex-1 truncate font-medium">{project?.name ?? 'Select a project'}</span>
          {isV4(project) && v4Badge}
          <ChevronsUpDown className="size-3 text-muted-foreground" />
        </Menu.Trigger>
        <Menu.Content align="start" className="w-64">
          <Menu.RadioGroup value={project?.uniqId ?? ''} onValueChange={choose}>
            <Menu.Label>{v4.length > 0 ? 'Desktop server' : 'Projects'}</Menu.Label>
            {desktop.map(p => (
              <ProjectItem key={p.uniqId} project={p} />
            ))}
            {v4.length > 0 && (
              <>
                <Menu.Separator />
                <Menu.Label>v4 production</Menu.Label>
                {v4.map(p => (
                  <ProjectItem key={p.uniqId} project={p} />
                ))}
              </>
            )}
          </Menu.RadioGroup>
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

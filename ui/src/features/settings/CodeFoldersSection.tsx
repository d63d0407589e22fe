/*
 * Links each loaded project to a folder on this computer. The projects come from the workbench
 * store and the folders from the main process, and the two are joined by the project's uniqId.
 * Choosing or removing a folder reloads the folder map, which updates the rows.
 */
import { useAnswer } from '../../api/answer.js';
import { Button } from '../../kit/button.js';
import { SettingsRow, SettingsSection } from '../../kit/settings-rows.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { useMissingProjects } from '../../stores/use-missing-projects.js';
import { useWorkbench } from '../../stores/workbench.js';

export function CodeFoldersSection() {
  const projects = useWorkbench(state => state.projects);
  // These reasons are listed after the projects, and only if at least one project is loaded.
  // Otherwise the 'No projects loaded yet.' row stands alone.
  const missing = useMissingProjects();
  const folders = useAnswer(async () => new Map(Object.entries(await window.qv.projectFolders())), []);
  // The reload waits for the main process to finish, and a rejected call skips it.
  const choose = (key: string) => saveWithToast(() => window.qv.chooseProjectFolder(key).then(folders.reload));
  const remove = (key: string) => saveWithToast(() => window.qv.removeProjectFolder(key).then(folders.reload));
  return (
    <SettingsSection
      title="Code folders"
      description="Agents started from a task run in its project's folder. New task worktrees are created beside that repository, in <repo>-worktrees."
    >
      {projects.length === 0 && <SettingsRow label="No projects loaded yet." />}
      {projects.map(({ uniqId, name, source }) => {
        const folder = folders.value?.get(uniqId);
        // The key includes the source, so projects from two sources may share a uniqId without
        // clashing in React. Folders are looked up by uniqId alone, so such rows show the same
        // folder.
        return (
          <div key={`${source}-${uniqId}`} role="group" aria-label={name}>
            <SettingsRow label={name} hint={folder ?? 'No folder linked'}>
              <Button onClick={() => choose(uniqId)}>{folder ? 'Change' : 'Choose'}</Button>
              {folder && (
                <Button kind="quiet" onClick={() => remove(uniqId)}>
                  Remove
                </Button>
              )}
            </SettingsRow>
          </div>
        );
      })}
      {projects.length > 0 && missing.map(reason => <SettingsRow key={reason} label={reason} />)}
    </SettingsSection>
  );
}

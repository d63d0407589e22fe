import { SquareTerminal } from 'lucide-react';
import { useTools } from '../../../api/tools.js';
import { Button } from '../../../kit/button.js';
import { useWorkbench } from '../../../stores/workbench.js';

/** Opens the first installed shell in a tab that is named after the branch. */
export function ShellButton({ cwd, branch, children }: { cwd: string; branch: string; children: string }) {
  const shell = useTools()?.shells.find(({ installed }) => installed);
  function open() {
    if (!shell) return;
    useWorkbench.getState().openTab({ kind: 'terminal', title: `${shell.name} ${branch}`, params: { toolId: shell.id, cwd } });
  }
  return (
    <Button size="sm" icon={<SquareTerminal />} onClick={open}>
      {children}
    </Button>
  );
}

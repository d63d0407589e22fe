/*
 * Loads the agent report for a scope and a number of days, and shows it below the two selects that
 * set them. A change of the project, scope or window asks again, while the previous report stays
 * on screen. The layout of the figures is left to ReportBody.
 */
import { useState, type ReactNode } from 'react';
import { isolated } from '#contract/text.js';
import { fetchAgentReport } from '../../../api/agent-report.js';
import { useAnswerInSight } from '../../../api/answer.js';
import { isV4 } from '../../../api/source.js';
import { TilesPlaceholder } from '../../../kit/placeholders.js';
import { RefreshButton } from '../../../kit/refresh-button.js';
import { Select } from '../../../kit/select.js';
import { ViewState } from '../../../kit/view-state.js';
import { View, ViewHeader } from '../../../kit/view.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { ReportBody } from './ReportBody.js';

const REPORT_WINDOWS = [7, 30, 90].map(days => ({ value: String(days), label: `Last ${days} days` }));
const EVERYWHERE = { value: 'everywhere', label: 'All my sessions, every project' };

/** What the agents cost in sessions, time and tokens. */
export function AgentReportView({ modeSwitch }: { modeSwitch: ReactNode }) {
  // The desktop server makes the reports, and does not know v4 projects.
  const project = useWorkbench(state => (state.project && !isV4(state.project) ? state.project : null));
  // Only the wish of the user. What applies is worked out below, as the project can change or go
  // away while this view is open.
  const [chosenScope, setScope] = useState(project ? 'project-all' : EVERYWHERE.value);
  const [days, setDays] = useState(30);
  const projectScopes = project
    ? [
        { value: 'project-all', label: `${isolated(project.name)}: whole team` },
        { value: 'project-mine', label: `${isolated(project.name)}: only me` },
      ]
    : [];
  const projectScope = projectScopes.find(({ value }) => value === chosenScope);
  // After "only me" is chosen, closing the project makes this "everywhere"; with a project open
  // again, "only me" applies again.
  const scope = projectScope?.value ?? EVERYWHERE.value;

  // "Everywhere" sends no project and the scope "mine", and "only me" sends the same scope with
  // the project. Only "whole team" asks for "all".
  const ask = () =>
    fetchAgentReport({
      ...(project && projectScope && { project: project.uniqId }),
      scope: scope === 'project-all' ? 'all' : 'mine',
      days,
    });
  const { value, error, loading, reload } = useAnswerInSight(ask, [project?.uniqId, scope, days]);
  // The last report stays until the next one is there, so that the scroll position is kept.
  const [report, setReport] = useState(value);
  // Sets state during the render, which React allows for a component's own state. The comparison
  // is needed: without it, each render would cause another one.
  if (value && value !== report) setReport(value);

  return (
    <View>
      <ViewHeader title="Agent report" actions={modeSwitch}>
        <Select
          aria-label="Report scope"
          title={projectScope?.label}
          className="w-auto max-w-64"
          options={[...projectScopes, EVERYWHERE]}
          value={scope}
          onChange={setScope}
        />
        <Select
          aria-label="Report window"
          className="w-auto"
          options={REPORT_WINDOWS}
          value={String(days)}
          onChange={chosen => setDays(Number(chosen))}
        />
        <RefreshButton size="md" loading={loading} onRefresh={reload} />
      </ViewHeader>
      <ViewState value={report} error={loading ? undefined : error} reload={reload} placeholder={<TilesPlaceholder tiles={8} />}>
        {loaded => <ReportBody report={loaded} />}
      </ViewState>
    </View>
  );
}

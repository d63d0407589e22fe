/*
 * Lays out a loaded agent report: totals first, then the charts, the budgets by model, and the
 * breakdowns by user, agent, epic, story and branch. It fetches nothing and keeps no state. The
 * breakdowns share one table, for which the entries are first turned into rows with a key, a name
 * and the usage figures.
 */
import { memo } from 'react';
import { counted } from '#contract/counted.js';
import type { AgentReport } from '../../../api/agent-report.js';
import { ExactText } from '../../../kit/exact-text.js';
import { SectionCard } from '../../../kit/section-card.js';
import { StatTile, StatTiles } from '../../../kit/stats.js';
import { ViewBody } from '../../../kit/view.js';
import { formatCost, formatTokenCount } from '../../../shared/format/format-number.js';
import { formatSeconds } from '../../../shared/format/format-time.js';
import { agentSourceName } from '../../../shared/format/labels.js';
import { breakdownRow, BreakdownTable } from './BreakdownTable.js';
import { DailyHeatGrid, TokenMixBar, UsageBarChart } from './charts.js';
import { ModelBudgetTable } from './ModelBudgetTable.js';
import { cacheShare, dailySubtitle, dayLabel, monthLabel } from './report-figures.js';

/**
 * Shows a dash where a figure would mislead: for the cost without prices, and for the averages per
 * task or branch when there are none to divide by. The hint below still gives the count, so the
 * reader sees why.
 */
function Totals({ totals }: Pick<AgentReport, 'totals'>) {
  const { tokens, tasks, branches, cost_usd } = totals;
  // The token tile adds these up in pairs. With 2 in, 3 out, 90 read from the cache and 5 written
  // to it, the hint counts 5 in/out and 95 cache.
  const { input, output, cache_read, cache_write } = tokens;
  // The report has no separate sign for missing prices, so a cost of 0 is shown as "not set" and
  // not as free.
  const priced = cost_usd > 0;
  return (
    <StatTiles>
      <StatTile
        label="Sessions"
        value={totals.sessions}
        hint={`${totals.subagent_sessions} subagent runs, ${counted(totals.users, 'user')}`}
      />
      <StatTile
        label="Avg active per session"
        value={formatSeconds(Math.round(totals.avg_active_seconds))}
        hint={`${formatSeconds(totals.active_seconds)} active in total`}
      />
      <StatTile
        label="Tokens"
        value={formatTokenCount(tokens.total)}
        hint={`${formatTokenCount(input + output)} in/out, ${formatTokenCount(cache_read + cache_write)} cache`}
      />
      <StatTile
        label="Cost"
        value={priced ? formatCost(cost_usd) : '-'}
        hint={priced ? 'From model prices' : 'Model prices not set'}
      />
      <StatTile label="Tokens / session" value={formatTokenCount(totals.tokens_per_session)} hint="Including subagents" />
      <StatTile
        label="Tokens / task"
        value={tasks ? formatTokenCount(totals.tokens_per_task) : '-'}
        hint={counted(tasks, 'linked task')}
      />
      <StatTile
        label="Tokens / branch (PR)"
        value={branches ? formatTokenCount(totals.tokens_per_branch) : '-'}
        hint={`${counted(branches, 'branch', 'branches')}; PRs are not recorded yet`}
      />
      <StatTile
        label="Cache share"
        value={cacheShare(tokens)}
        hint={`${formatTokenCount(input)} in / ${formatTokenCount(output)} out`}
      />
    </StatTiles>
  );
}

/**
 * Serves epics and stories alike, as the entries of both have a key, a title and a task id.
 */
const itemRows = (entries: AgentReport['by_epic']) =>
  entries.map(entry => {
    // The title is text from users and may run from right to left. The bdi element keeps it from
    // changing the order of the key beside it.
    const name = (
      <span title={entry.title}>
        <span className="mr-0.5 font-mono text-sm text-muted-foreground">{entry.key}</span> <bdi>{entry.title}</bdi>
      </span>
    );
    // The row goes by the task id, not by the key shown, and `breakdownRow` picks the usage
    // figures out of the entry.
    return breakdownRow(entry.task_id, name, entry);
  });

/**
 * A branch has no id here, so its name is also the row key, and each name may occur only once in
 * the list.
 */
const branchRows = (entries: AgentReport['by_branch']) =>
  entries.map(entry => {
    const name = <ExactText className="font-mono text-sm">{entry.branch}</ExactText>;
    return breakdownRow(entry.branch, name, entry);
  });

/**
 * With memo, this is drawn again only for another report object. AgentReportView keeps the same
 * one while it loads the next, so choosing a scope or a window does not redraw all charts and
 * tables.
 */
export const ReportBody = memo(function ReportBody({ report }: { report: AgentReport }) {
  const { totals, weekly, monthly, daily, by_user, by_cli, by_epic, by_story, by_branch } = report;
  return (
    <ViewBody>
      <Totals totals={totals} />
      <div className="grid gap-4 @min-[640px]:grid-cols-2">
        <SectionCard title="Weekly usage" subtitle="Tokens per week, last 12 weeks">
          <UsageBarChart data={weekly} label={dayLabel} />
        </SectionCard>
        <SectionCard title="Monthly usage" subtitle="Tokens per month, last 6 months">
          <UsageBarChart data={monthly} label={monthLabel} />
        </SectionCard>
      </div>
      <div className="grid gap-4 @min-[640px]:grid-cols-[1.4fr_1fr]">
        <SectionCard title="Daily intensity" subtitle={dailySubtitle(daily)}>
          <DailyHeatGrid days={daily} />
        </SectionCard>
        <SectionCard title="Token mix" subtitle="Input, output and prompt cache tokens in this window">
          <TokenMixBar tokens={totals.tokens} />
        </SectionCard>
      </div>
      <SectionCard
        flush
        title="Models"
        subtitle="Tokens used, this month so far, and what remains of the monthly budget you set per model on this computer"
      >
        <ModelBudgetTable report={report} />
      </SectionCard>
      <div className="grid gap-4 @min-[900px]:grid-cols-2">
        <SectionCard flush title="By user">
          <BreakdownTable rows={by_user.map(entry => breakdownRow(entry.user_id, entry.name, entry))} empty="No sessions." />
        </SectionCard>
        <SectionCard flush title="By agent">
          <BreakdownTable
            rows={by_cli.map(entry => breakdownRow(entry.cli, agentSourceName(entry.cli), entry))}
            empty="No sessions."
          />
        </SectionCard>
        <SectionCard flush title="By epic" subtitle="Sessions on the epic or any task in it">
          <BreakdownTable rows={itemRows(by_epic)} empty="No sessions on tasks under an epic." />
        </SectionCard>
        <SectionCard flush title="By story" subtitle="Sessions on the story or its subtasks">
          <BreakdownTable rows={itemRows(by_story)} empty="No sessions on stories." />
        </SectionCard>
      </div>
      <SectionCard flush title="By branch (PR)" subtitle="A branch stands in for its pull request until PRs are recorded">
        <BreakdownTable rows={branchRows(by_branch)} empty="No sessions on a git branch." />
      </SectionCard>
    </ViewBody>
  );
});

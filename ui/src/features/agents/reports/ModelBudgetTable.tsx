/*
 * Shows the usage of each model against a monthly budget that the user types in. Budgets are read
 * from local storage when the table is mounted, kept in state as whole tokens by model, and
 * written back on each change. The table uses millions only in its input fields.
 */
import { useState } from 'react';
import { recordOf } from '#contract/values.js';
import type { AgentReport } from '../../../api/agent-report.js';
import { cx } from '../../../kit/cx.js';
import { Meter } from '../../../kit/meter.js';
import { Cell, HeaderCell, Row, Table } from '../../../kit/table.js';
import { TextField } from '../../../kit/text-field.js';
import { formatTokenCount } from '../../../shared/format/format-number.js';
import { readStoredJson, writeStoredJson } from '../../../stores/stored-values.js';
import { NoRows, tableInSection } from './BreakdownTable.js';
import { usageTint } from './report-figures.js';

const BUDGETS_KEY = 'qv.agentReport.monthlyBudgets';
/** Budgets are typed in millions of tokens. */
const BUDGET_UNIT = 1_000_000;
/**
 * With a budget of 10 million, the bar takes the warning colour from 9 million used, and the
 * destructive one from 10 million.
 */
const BUDGET_WARN_RATIO = 0.9;

/**
 * Number.isFinite does not convert, so text such as "5" is refused, as are NaN, Infinity, zero and
 * negative numbers. A budget above zero is also what makes the division in `Remaining` possible.
 */
const isBudget = (value: unknown): value is number => Number.isFinite(value) && Number(value) > 0;

/** The number of tokens per month, by model. */
function loadModelBudgets(): ReadonlyMap<string, number> {
  const stored = Object.entries(recordOf(readStoredJson(BUDGETS_KEY)));
  // Stored values may be anything, so entries that are not a budget are dropped instead of failing
  // the table.
  return new Map(stored.flatMap(([model, tokens]) => (isBudget(tokens) ? [[model, tokens]] : [])));
}

function budgetColor(ratio: number): string {
  if (ratio >= 1) return 'var(--destructive)';
  return ratio >= BUDGET_WARN_RATIO ? 'var(--warning)' : usageTint(100);
}

/**
 * At exactly the budget, the text still says what is left, while the bar already has the colour
 * for a budget that is used up.
 */
function Remaining({ budget, used }: { budget: number | undefined; used: number }) {
  if (budget === undefined) return <span className="text-muted-foreground">Set a budget</span>;
  const over = used > budget;
  return (
    <>
      <p className={cx('mb-0.5 truncate', over && 'text-destructive')}>
        {over ? `Over by ${formatTokenCount(used - budget)}` : `${formatTokenCount(budget - used)} left`}
      </p>
      <Meter label="Budget used" value={(used / budget) * 100} color={budgetColor(used / budget)} />
    </>
  );
}

export function ModelBudgetTable({ report: { by_model, window_days } }: { report: AgentReport }) {
  // Passed as a function, not called, so that React reads the storage for the first render only.
  const [budgets, setBudgets] = useState(loadModelBudgets);
  function setBudget(model: string, millions: string) {
    // "2.5" becomes 2,500,000. An emptied field gives 0, which is no budget, so the entry is
    // removed below.
    const tokens = Math.round(Number(millions) * BUDGET_UNIT);
    // A copy, because React compares state by identity and would not render again for the same
    // map.
    const changed = new Map(budgets);
    if (isBudget(tokens)) changed.set(model, tokens);
    else changed.delete(model);
    setBudgets(changed);
    // JSON has no maps, so the budgets are stored as a plain object, which `loadModelBudgets`
    // turns back into a map.
    writeStoredJson(BUDGETS_KEY, Object.fromEntries(changed));
  }
  // Has to stay below useState, as hooks must run in every render.
  if (by_model.length === 0) return <NoRows>No agent sessions in this window.</NoRows>;
  return (
    <div className="overflow-x-auto">
      <Table className={cx(tableInSection, 'min-w-[600px] whitespace-nowrap')}>
        <thead>
          <tr>
            <HeaderCell>Model</HeaderCell>
            <HeaderCell className="w-17 *:justify-end">Sessions</HeaderCell>
            <HeaderCell className="w-[14%] *:justify-end">Tokens ({window_days}d)</HeaderCell>
            <HeaderCell className="w-[13%] *:justify-end">This month</HeaderCell>
            <HeaderCell className="w-34 pl-3">Budget / month (M)</HeaderCell>
            <HeaderCell className="w-[19%]">Remaining</HeaderCell>
          </tr>
        </thead>
        <tbody>
          {by_model.map(({ model, provider, sessions, tokens, month_tokens }) => {
            // Budgets go by model name alone, so rows of one model from two providers share a
            // budget, while the row key needs both names. The field below takes this as its
            // default only, so typing is not overwritten by the converted number. What remains is
            // worked out from the tokens of this month, not from those of the chosen window.
            const budget = budgets.get(model);
            return (
              <Row key={`${provider} ${model}`} className="h-12">
                <Cell title={model}>
                  {model || 'Unknown model'}
                  {provider && <p className="truncate text-sm text-muted-foreground">{provider}</p>}
                </Cell>
                <Cell className="text-right">{sessions}</Cell>
                <Cell className="text-right">{formatTokenCount(tokens)}</Cell>
                <Cell className="text-right">{formatTokenCount(month_tokens)}</Cell>
                <Cell className="pl-5">
                  <TextField
                    type="number"
                    min={0}
                    step={10}
                    placeholder="Not set"
                    aria-label={`Monthly token budget for ${model || 'unknown model'}, in millions`}
                    defaultValue={budget === undefined ? '' : budget / BUDGET_UNIT}
                    onChange={event => setBudget(model, event.target.value)}
                  />
                </Cell>
                <Cell>
                  <Remaining budget={budget} used={month_tokens} />
                </Cell>
              </Row>
            );
          })}
        </tbody>
      </Table>
    </div>
  );
}

/*
 * Holds a fixed list of ready-made automations as plain data; nothing here starts or schedules
 * them. Each entry pairs a schedule, typed by the shared contract, with a prompt kept as separate
 * lines. The prompts name the tools and commands that the agent is to use and also state what it
 * must leave alone. In this file those limits are words of the prompt, not checks in code.
 */
import type { AutomationSchedule } from '#contract/automations.js';

/**
 * The compiler checks the shape of an entry but not the words in its steps. When a tool such as
 * `list_tasks` is renamed, the strings that mention it have to be changed by hand.
 */
export interface AutomationTemplate {
  /**
   * Differs in each entry below, which nothing enforces, so a new entry needs an id of its own.
   */
  id: string;
  name: string;
  description: string;
  /**
   * Both kinds used below, `weekdays` and `daily`, carry a `time` with two digits each for hours
   * and minutes, such as 09:00 or 17:30.
   */
  schedule: AutomationSchedule;
  /** The lines of the prompt. */
  steps: string[];
}

/**
 * Within a prompt the order counts: the first line states the job, and later lines build on
 * earlier ones. In `bug-triage`, for example, the bug type is looked up before the tasks of that
 * type are listed.
 */
export const AUTOMATION_TEMPLATES: AutomationTemplate[] = [
  {
    id: 'standup',
    name: 'Daily standup summary',
    description: 'Summarise my tasks: done yesterday, doing today, blocked.',
    schedule: { kind: 'weekdays', time: '09:00' },
    steps: [
      'Write my daily standup for this project.',
      'Find me with get_current_user, list the tasks assigned to me that changed in the last working day with list_tasks, and read the comments of those that moved with list_task_comments.',
      'Group them as Done, In progress and Blocked: one line per task with its key and title, and a short reason for anything blocked.',
      'Post the standup as a comment (add_task_comment) on the task I worked on most, or print it when nothing changed. Do not change any task status.',
    ],
  },
  {
    id: 'bug-triage',
    name: 'Triage new bugs',
    description: 'Check new bug tasks, ask for missing details, suggest priority.',
    schedule: { kind: 'weekdays', time: '10:00' },
    steps: [
      'Triage the new bugs of this project.',
      'Find the bug type with list_task_types, then use list_tasks to find the bug tasks created in the last day that nobody has commented on.',
      'Read each one (get_task), check it for steps to reproduce and for expected and actual results, and search the code in this folder for the area it touches.',
      'Comment on each (add_task_comment) with the missing details to ask for, the likely area of the code with file paths, and a suggested priority with one line of reasoning.',
      'Do not change assignees, statuses or priorities.',
    ],
  },
  {
    id: 'pr-review',
    name: 'Review open PRs',
    description: "Review open pull requests for the project's tasks and comment on the task.",
    schedule: { kind: 'weekdays', time: '14:00' },
    steps: [
      'Review the open pull requests of this repository.',
      'Run gh pr list --state open --json number,title,headRefName,url and, for each pull request whose branch or title names a task key, read its diff with gh pr diff.',
      'Look for bugs, missing tests and anything that does not match the task (get_task has its description and checklist).',
      'Post a short review as a task comment (add_task_comment) with the pull request link and your findings with file:line. Never approve, merge or push.',
    ],
  },
  {
    id: 'sprint-wiki',
    name: 'Sprint progress to wiki',
    description: 'Update the sprint wiki page with progress and risks.',
    schedule: { kind: 'daily', time: '17:30' },
    steps: [
      'Update the sprint progress page of the project wiki.',
      'Find the active sprint with list_sprints and its tasks with list_tasks. Count done, in progress and not started, and list overdue or blocked tasks with their keys.',
      'Find the page (title "Sprint progress" plus the sprint name) with search_wiki or list_project_wiki_pages and update it with update_wiki_page. When it does not exist, create it with create_wiki_page and link it to the project with link_wiki_page.',
      'Keep the page short: a dated summary at the top, the counts, then risks; earlier days below, newest first.',
    ],
  },
];

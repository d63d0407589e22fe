// The fixed texts of an agent's brief.
import type { AgentPurpose } from './purposes.js';

/**
 * The opening paragraph of the brief. The Record type demands a text for each purpose, so a new
 * purpose does not compile without one. The text for 'fix' speaks of defects "listed below", which
 * relies on `taskAgentBrief` placing their list further down.
 */
export const PURPOSE_BRIEFS: Record<AgentPurpose, string> = {
  qa:
    'You are the QA agent for this task. Test the work so far against the task description, the acceptance criteria ' +
    'and the checklist: run the relevant automated tests, exercise the changed behaviour, and look for regressions ' +
    'and edge cases. Do not rewrite the feature. Report what fails and why, with steps to reproduce.',
  review:
    'You are the code reviewer for this task. Review the changes made for it (the current branch against its base) ' +
    'for correctness, security, tenant isolation and project conventions. Give concrete findings by file and line, ' +
    'the most severe first. Do not rewrite the code.',
  fix:
    'You are the developer agent fixing the defects QA filed on this task, in this folder (the task branch). For each ' +
    'defect listed below: reproduce it, fix the cause, add or update a test only where the project already has a test ' +
    'setup for that code, and run the existing tests that cover it. Then commit with a message that names the defect ' +
    'numbers, push the branch and update its pull request (open one with gh pr create when there is none). Only after ' +
    'the tests pass and the push succeeds, set each fixed defect to Fixed with set_defect_status. When tests fail or ' +
    'the push is rejected, leave the defects as they are and say what failed in the task comment.',
  custom: 'You are continuing work on this task, beside the main agent session.',
  work:
    'You are the agent assigned to this task. Do the work in this folder (the task branch when the project has code): ' +
    'plan briefly and implement. Check the change the cheapest reliable way (the existing tests that cover it, the ' +
    'type check or the linter); add a test only where the project already has a test setup for that code, and build ' +
    'no new test tooling. At the start, post a short plan as a task comment (add_task_comment) and move the task to ' +
    'in progress (update_task). When done, commit with a message that names the task key, push the branch, open or ' +
    'update its pull request (gh pr create), then comment what was done, how it was tested and what is left open. ' +
    'When the task is unclear, ask in a task comment instead of guessing.',
};

/**
 * The brief carries only a shortened description and checklist and a limited number of defects, so
 * the agent has to fetch the full task itself. The tool names are plain text here: when a tool is
 * renamed, nothing but a search finds these mentions.
 */
const READ_FIRST =
  'Before you start, read in this order: the task with get_task (comments, checklist, links); its handoffs with ' +
  'list_task_handoffs (what the person before you did and the next step they expect); the wiki pages linked to it ' +
  'with list_task_wiki_pages, then get_wiki_page; the project conventions with get_project_context. Search the ' +
  'project wiki with search_wiki only when the task depends on a decision, screen or API that you do not know yet. ' +
  'Follow what the wiki and the project context say.';

/**
 * "This task_id" is the number in the task line of the brief, which therefore has to come before
 * this text.
 */
const KEEP_THE_WIKI =
  'Keep the wiki current: a decision, a described screen or API, or anything that the people on the project will ' +
  'need again goes into the project wiki in Markdown (create_wiki_page with the project_id and this task_id, or ' +
  'update_wiki_page with append for an existing page) rather than only into a task comment. Mention the page in ' +
  'your task comment.';

/**
 * Two paragraphs in one constant, so they stay together and in this order. The tests search for
 * the whole text to find where the task's own data ends; a branch rule, if there is one, still
 * comes before it.
 */
export const BRIEF_START_RULES = `${READ_FIRST}\n\n${KEEP_THE_WIKI}`;

/**
 * Added for every purpose, after the start rules, so it must not contradict any of the purpose
 * texts. The request for a comment with findings therefore also reaches an agent whose purpose
 * text already asks for other comments.
 */
export const BRIEF_WORK_RULES =
  'Do the work yourself in this session and start no subagents or other agents: they multiply token use. When you ' +
  'finish, post your findings as one task comment (add_task_comment), and file defects with create_defect where ' +
  'that is useful. List each defect you found with its severity and steps to reproduce. Write plain ASCII text ' +
  '(hyphens, not long dashes).';

/**
 * Has to stay the last paragraph: "the name given below" is the line that `taskAgentBrief` appends
 * directly to it. Without an agent name nothing follows, and the brief ends with this text.
 */
export const BRIEF_HANDOFF_RULES =
  'When your part is done, hand the task on with create_handoff, passing agent as the name given below. Give the ' +
  'state (ready_for_qa, needs_review, changes_requested, ready_to_merge, ready_to_deploy, or done when nothing is ' +
  'left), the next person (to_user: the person who handed the task to you, or the task assignee when nobody else is ' +
  'named), what you did and how it was tested, the branch and pull request, open questions and one clear next step. ' +
  'Do not hand off when the work failed or is unfinished: say so in the task comment instead. Never deploy, merge ' +
  'or push to a release branch unless this brief says so.';

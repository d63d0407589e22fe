/*
 * Maps each kind of tab to its icon and draws it, so that a kind looks the same wherever `TabIcon`
 * is used.
 */
import { createElement } from 'react';
import {
  AppWindow,
  BookOpen,
  FileText,
  Globe,
  House,
  Inbox,
  List,
  ListTodo,
  MessagesSquare,
  RefreshCw,
  Settings,
  SquareCheckBig,
  SquareKanban,
  SquareTerminal,
  Target,
  Zap,
  type LucideIcon,
  type LucideProps,
} from 'lucide-react';
import { AgentBoardIcon } from '../agents/agent-board-icon.js';
import type { TabKind } from '../../stores/tabs.js';

/**
 * The Record type makes a new tab kind without an icon a type error, so the lookup in `TabIcon`
 * needs no fallback.
 */
export const TAB_ICONS: Record<TabKind, LucideIcon> = {
  home: House,
  inbox: Inbox,
  automations: Zap,
  repos: RefreshCw,
  mywork: Target,
  todos: ListTodo,
  tasks: List,
  board: SquareKanban,
  agents: AgentBoardIcon,
  threads: MessagesSquare,
  settings: Settings,
  wiki: BookOpen,
  task: SquareCheckBig,
  'wiki-page': FileText,
  terminal: SquareTerminal,
  web: Globe,
  preview: AppWindow,
};

export const TabIcon = ({ kind, ...props }: LucideProps & { kind: TabKind }) => createElement(TAB_ICONS[kind], props);

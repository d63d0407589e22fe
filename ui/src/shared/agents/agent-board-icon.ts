/** Stands for agents in general: the Agent Board, and every agent without an icon of its own. */
export { Bot as AgentBoardIcon } from 'lucide-react';

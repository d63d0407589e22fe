/** The icon for agents in general: of the Agent Board, and of every agent without an icon. */
export { Bot as AgentBoardIcon } from 'lucide-react';

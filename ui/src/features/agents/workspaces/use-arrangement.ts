// The lanes, pins and links of the board. They live outside the screen, since a link may be answered after it has closed.
import { create } from 'zustand';
import { loadWorkspaceBoard, saveWorkspaceBoard, type WorkspaceBoardState } from './workspace-board.js';

export const useArrangement = create<WorkspaceBoardState>(loadWorkspaceBoard);
useArrangement.subscribe(saveWorkspaceBoard);

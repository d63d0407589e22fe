// The board's lanes, pins and links. They are stored outside the screen, as it may close before a link is answered.
import { create } from 'zustand';
import { loadWorkspaceBoard, saveWorkspaceBoard, type WorkspaceBoardState } from './workspace-board.js';

export const useArrangement = create<WorkspaceBoardState>(loadWorkspaceBoard);
useArrangement.subscribe(saveWorkspaceBoard);

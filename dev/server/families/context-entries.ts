/*
 * Lists and adds the instructions given to AI agents, for administrators only. An entry with a
 * null project applies to the whole company; a project that is named must first pass the caller's
 * project check, and new entries start active.
 */
import { needAdmin, projectFor } from '../access.js';
import { get, post, type Family } from '../core/route.js';

/** The instructions for every agent of the company, or of one project. */
export const contextEntries: Family = {
  answers: 'data',
  routes: [
    get('/ai-chat/api/context-entries', call => {
      needAdmin(call, 'manage the AI context');
      return { entries: [...call.world.contextEntries] };
    }),
    post('/ai-chat/api/context-entries', call => {
      needAdmin(call, 'manage the AI context');
      const { body, world } = call;
      const project = body.idOr(null, 'project_id');
      const entry = world.contextEntries.add({
        title: body.line('title', 255),
        body: body.line('body'),
        project_id: project && projectFor(call, project).id,
        is_active: true,
      });
      return { entry };
    }),
  ],
};

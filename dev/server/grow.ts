import type { Clock } from './core/clock.js';
import { uid } from './data/kind.js';
import type { World } from './world.js';

type Grower = (world: World, size: number, clock: Clock) => void;

/** Big data: each adds records until there are `size` of them. A family adds its own lines. */
const table = {
  projects(world, size) {
    const model = world.projects.need(11);
    while (world.projects.size < size) {
      const id = world.projects.nextId;
      const isActive = id % 10 === 0 ? 0 : 1;
      world.projects.put({
        ...model,
        id,
        uniqId: uid(world.kind, 'project', id),
        name: `Project ${id}`,
        shortName: `P${id}`,
        isActive,
      });
    }
  },
} satisfies Record<string, Grower>;

export type Growth = keyof typeof table;

export const growers: Record<Growth, Grower> = table;

// Shown in a ViewState while it loads, with the measures of the content that follows.
import { cx } from './cx.js';
import { Lane } from './lane.js';
import { Skeleton } from './skeleton.js';
import { StatTile, StatTiles } from './stats.js';

const upTo = (count: number) => Array.from({ length: count }, (_, index) => index);
const TEXT_WIDTHS = ['46%', '62%', '38%', '54%', '43%'];

/** Rows of a table, or with `twoLines` those of a list. */
export const RowsPlaceholder = ({ rows = 8, twoLines = false }: { rows?: number; twoLines?: boolean }) =>
  upTo(rows).map(row => (
    <div key={row} className={cx('flex flex-none items-center gap-3 border-b px-3', twoLines ? 'h-[49px]' : 'h-8')}>
      <Skeleton className="size-3.5" />
      <div className="flex flex-1 flex-col gap-2">
        <Skeleton className="h-3" style={{ width: TEXT_WIDTHS[row % TEXT_WIDTHS.length] }} />
        {twoLines && <Skeleton className="h-2.5 w-1/4" />}
      </div>
      <Skeleton className="h-3 w-12" />
    </div>
  ));

/** The sections of a ViewBody, each of the given height in pixels. */
export const BlocksPlaceholder = ({ heights = [120, 240] }: { heights?: readonly number[] }) => (
  <div className="mx-auto flex w-full max-w-[1120px] flex-col gap-4 p-4">
    {heights.map((height, index) => (
      <Skeleton key={index} className="flex-none rounded-lg" style={{ height }} />
    ))}
  </div>
);

/** The StatTiles at the top of a ViewBody. */
export const TilesPlaceholder = ({ tiles }: { tiles: number }) => (
  <div aria-hidden className="mx-auto w-full max-w-[1120px] p-4">
    <StatTiles>
      {upTo(tiles).map(tile => (
        <StatTile
          key={tile}
          label={<Skeleton className="my-1 h-2.5 w-20" />}
          value={<Skeleton className="my-0.5 h-4 w-14" />}
          hint={<Skeleton className="h-2.5 w-28" />}
        />
      ))}
    </StatTiles>
  </div>
);

export const LanesPlaceholder = () => (
  <div aria-hidden className="flex min-h-0 flex-1 gap-2 p-2">
    {upTo(4).map(lane => (
      <Lane key={lane} title={<Skeleton className="h-3 w-24" />}>
        {upTo(3 - (lane % 2)).map(card => (
          <Skeleton key={card} className="h-24 rounded-lg" />
        ))}
      </Lane>
    ))}
  </div>
);

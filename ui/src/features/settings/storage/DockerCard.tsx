import { Container } from 'lucide-react';
import { DOCKER_MISSING, type DockerType, type StorageUsage } from '#contract/storage.js';
import { Disclosure } from '../../../kit/disclosure.js';
import { SectionCard } from '../../../kit/section-card.js';
import { Cell, HeaderCell, Row, Table } from '../../../kit/table.js';
import { formatBytes } from '../../../shared/format/format-number.js';

const DockerUnavailableNote = ({ reason }: { reason: string }) => (
  <div className="px-3 pt-2.5 pb-1">
    <p className="pb-1">
      {reason === DOCKER_MISSING
        ? 'Docker is not installed on this computer, so there is nothing to measure here.'
        : 'Docker is not running, so its disk usage cannot be measured. Start Docker and rescan to include it.'}
    </p>
    {reason && (
      <Disclosure title="Details">
        <p className="pb-2 font-mono text-sm wrap-anywhere text-muted-foreground">{reason}</p>
      </Disclosure>
    )}
  </div>
);

function DockerTable({ types }: { types: readonly DockerType[] }) {
  if (types.length === 0) return <p className="px-3 py-2.5">Docker reported no images, containers or volumes.</p>;
  return (
    <Table className="tabular-nums">
      <thead>
        <tr>
          <HeaderCell className="pl-1">Type</HeaderCell>
          <HeaderCell className="w-24">Size</HeaderCell>
          <HeaderCell className="w-28">Can free</HeaderCell>
        </tr>
      </thead>
      <tbody>
        {types.map(({ type, count, active, size, sizeBytes, reclaimable, reclaimableBytes }) => (
          <Row key={type}>
            <Cell className="py-1.5 pl-3">
              {type}
              <div className="text-sm text-muted-foreground">{`${count} total, ${active} active`}</div>
            </Cell>
            <Cell>{sizeBytes === null ? size : formatBytes(sizeBytes)}</Cell>
            <Cell className={reclaimableBytes ? 'font-medium text-ok-text' : 'text-muted-foreground'}>
              {reclaimableBytes === null ? reclaimable || '0 B' : formatBytes(reclaimableBytes)}
            </Cell>
          </Row>
        ))}
      </tbody>
    </Table>
  );
}

export const DockerCard = ({ docker }: Pick<StorageUsage, 'docker'>) => (
  <SectionCard
    flush
    title="Docker"
    icon={<Container />}
    subtitle="Images, containers, volumes and build cache, as Docker reports them."
  >
    {docker.available ? <DockerTable types={docker.types} /> : <DockerUnavailableNote reason={docker.reason} />}
  </SectionCard>
);

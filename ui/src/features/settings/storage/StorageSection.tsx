import { useRef, useState } from 'react';
import { useAnswer, useAnswerInSight } from '../../../api/answer.js';
import { InlineError } from '../../../kit/inline-error.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { AppDataCard } from './AppDataCard.js';
import { CleanupResults } from './CleanupResults.js';
import { CleanupSteps } from './CleanupSteps.js';
import { CleanupTemplateEditor } from './CleanupTemplateEditor.js';
import { DiskHealthCard } from './DiskHealthCard.js';
import { DockerCard } from './DockerCard.js';

const ScanPlaceholder = () => (
  <div role="status" aria-label="Scanning disk usage" className="flex h-37 flex-col justify-between rounded-lg border p-3">
    <Skeleton className="h-4 w-1/3" />
    <Skeleton className="h-4 w-2/3" />
    <Skeleton className="h-10" />
  </div>
);

export function StorageSection() {
  const [force, setForce] = useState(false);
  const usage = useAnswer(() => window.qv.storage.usage(force), []);
  // An agent writes the report in another tab or another program.
  const report = useAnswerInSight(() => window.qv.storage.report(), [], { freshFor: 0 });
  const steps = useRef<HTMLElement>(null);
  const runButton = useRef<HTMLButtonElement>(null);
  function rescan(): void {
    setForce(true);
    usage.reload();
  }
  function showSteps(): void {
    steps.current?.scrollIntoView({ behavior: 'smooth', block: 'start' });
    runButton.current?.focus({ preventScroll: true });
  }
  return (
    <>
      {usage.error && <InlineError message={usage.error} onRetry={rescan} retrying={usage.loading} />}
      {!usage.value && !usage.error && <ScanPlaceholder />}
      {usage.value && (
        <>
          <DiskHealthCard
            usage={usage.value}
            report={report.value}
            loading={usage.loading}
            onRescan={rescan}
            onFindSpace={showSteps}
          />
          <AppDataCard app={usage.value.app} />
          <DockerCard docker={usage.value.docker} />
        </>
      )}
      <CleanupSteps
        ref={steps}
        runButton={runButton}
        reported={Boolean(report.value?.exists && !report.value.error)}
        checking={report.loading}
        onCheck={report.reload}
      />
      {report.error && <InlineError message={report.error} />}
      {report.value && <CleanupResults report={report.value} />}
      <CleanupTemplateEditor />
    </>
  );
}

import { useEffect, useState } from 'react';
import { Cloud, FolderKanban, LogOut } from 'lucide-react';
import { SOURCE_DESKTOP, SOURCE_V4 } from '../../../src/contract/data.js';
import type { LiveStatus } from '../../../src/contract/live.js';
import type { WorkbenchInfo } from '../../../src/contract/shell.js';
import { requestApi } from '../api/request.js';
import { Avatar } from '../kit/avatar.js';
import { Button } from '../kit/button.js';
import { EmptyState } from '../kit/empty-state.js';
import { InlineError } from '../kit/inline-error.js';
import { SectionCard } from '../kit/section-card.js';
import { Skeleton } from '../kit/skeleton.js';

interface Profile {
  firstName: string;
  lastName: string;
  email: string;
}
interface Project {
  uniqId: string;
  name: string;
  shortName: string;
}

/** What came of an answer: the value, or the sentence that says why there is none. */
type Loaded<T> = { value: T } | { error: string } | null;

function useLoaded<T>(load: () => Promise<T>): [Loaded<T>, () => void] {
  const [loaded, setLoaded] = useState<Loaded<T>>(null);
  const [round, setRound] = useState(0);
  useEffect(() => {
    let late = false;
    load().then(
      value => late || setLoaded({ value }),
      (e: Error) => late || setLoaded({ error: e.message }),
    );
    return () => {
      late = true;
    };
    // `load` is a new function at each render, but always asks the same.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [round]);
  return [loaded, () => setRound(round + 1)];
}

const hostOf = (origin: string) => new URL(origin).host;

function Projects({ source, server }: { source: string; server: string }) {
  const [projects, retry] = useLoaded(() =>
    requestApi<{ all: Project[] }>({ path: '/projects/api/projects/switcher', source }).then(answer => answer.all),
  );
  const found = projects && 'value' in projects ? projects.value : undefined;
  return (
    <SectionCard title={hostOf(server)} icon={<Cloud />} count={found?.length} aria-busy={!projects}>
      {!projects && <Skeleton className="h-7" />}
      {projects && 'error' in projects && <InlineError message={projects.error} onRetry={retry} />}
      {found?.length === 0 && <EmptyState icon={<FolderKanban />} title="No projects yet" />}
      <ul>
        {found?.map(p => (
          <li key={p.uniqId} className="flex h-8 items-center gap-2">
            <FolderKanban className="text-muted-foreground" />
            <span className="truncate">{p.name}</span>
            <span className="ml-auto font-mono text-sm text-muted-foreground">{p.shortName}</span>
          </li>
        ))}
      </ul>
    </SectionCard>
  );
}

function Live({ status, server }: { status: LiveStatus; server: string }) {
  if (status.signedIn) return <Projects source={SOURCE_V4} server={server} />;
  return (
    <SectionCard title={hostOf(server)} icon={<Cloud />}>
      <EmptyState
        title="v4 production is not connected"
        hint="Connect it to see its projects beside yours."
        action={<Button onClick={() => void window.qv.liveSignIn()}>Connect v4</Button>}
      />
    </SectionCard>
  );
}

/** The first page: who is signed in, and the projects of both servers. */
export function Start() {
  const [info] = useLoaded<WorkbenchInfo>(() => window.qv.info());
  const [profile, retryProfile] = useLoaded(() => requestApi<Profile>({ path: '/settings/api/my-profile' }));
  const [live, retryLive] = useLoaded<LiveStatus>(() => window.qv.liveStatus());
  useEffect(() => window.qv.onLiveSignedOut(retryLive));
  const me = profile && 'value' in profile ? profile.value : undefined;
  return (
    <div className="flex h-full flex-col">
      <header className="window-drag flex h-10 flex-none items-center border-b border-frame-border bg-frame pl-3.5 font-semibold">
        Quorvel
      </header>
      <main className="min-h-0 flex-1 overflow-auto">
        <div className="mx-auto grid max-w-160 gap-4 p-6">
          {profile && 'error' in profile && <InlineError message={profile.error} onRetry={retryProfile} />}
          <div className="flex h-10 items-center gap-3">
            {me ? (
              <>
                <Avatar
                  size="lg"
                  name={`${me.firstName} ${me.lastName}`}
                  initials={`${me.firstName[0] ?? ''}${me.lastName[0] ?? ''}`}
                />
                <div className="min-w-0">
                  <h1 className="truncate text-lg font-semibold">{`${me.firstName} ${me.lastName}`}</h1>
                  <p className="truncate text-muted-foreground">{me.email}</p>
                </div>
              </>
            ) : (
              <Skeleton className="h-8 w-60" />
            )}
            <Button kind="quiet" icon={<LogOut />} className="ml-auto" onClick={() => void window.qv.signOut()}>
              Sign out
            </Button>
          </div>
          {info && 'value' in info && (
            <>
              <Projects source={SOURCE_DESKTOP} server={info.value.serverOrigin} />
              {live && 'value' in live && (
                <Live key={String(live.value.signedIn)} status={live.value} server={info.value.liveOrigin} />
              )}
            </>
          )}
        </div>
      </main>
    </div>
  );
}

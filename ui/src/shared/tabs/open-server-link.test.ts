// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { toast } from '../../kit/toaster.js';
import { useWorkbench } from '../../stores/workbench.js';
import { openServerLink } from './open-server-link.js';

const tab = (kind: string, params: object) => ({ kind, title: 'Link', params });
const refused = (address: string) => `This link leads to "${address}", which is no address on the web or on the server.`;

test.each([
  ['https://a.example/b', { outside: 'https://a.example/b' }],
  ['/wiki/docs#/doc/12', tab('wiki-page', { docId: 12, source: 'qd' })],
  [' #/doc/12?edit=1', tab('wiki-page', { docId: 12, source: 'qd' })],
  ['/wiki/docs/attachments/file/5', { file: '/wiki/docs/attachments/file/5' }],
  ['/view/task/u-4', tab('web', { path: '/view/task/u-4' })],
  ['setup.md', refused('setup.md')],
  ['#setup', refused('#setup')],
  ['//host/a', refused('//host/a')],
  ['file:///srv/plan.docx', refused('file:///srv/plan.docx')],
  ['\\\\nas\\plans\\a.docx', refused('\\\\nas\\plans\\a.docx')],
])('%s leads where it would on the server, or says that it leads nowhere', (address, expected) => {
  let outcome: unknown;
  fakeQv({
    'wb:open-external': outside => void (outcome = { outside }),
    'files:download': file => void (outcome = { file }),
  });
  const { tabs } = useWorkbench.getState();
  openServerLink(address, { title: 'Link', source: 'qd' });
  const opened = useWorkbench.getState().tabs.find(one => !tabs.includes(one));
  if (opened) useWorkbench.getState().closeTab(opened.id);
  const [told] = toast.getToasts();
  toast.dismiss();
  expect(outcome ?? opened ?? (told && 'title' in told && told.title)).toMatchObject(expected as object);
});

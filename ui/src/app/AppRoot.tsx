import { KitProvider } from '../kit/provider.js';
import { Toaster } from '../kit/toaster.js';
import { ViewErrorBoundary } from '../shared/tabs/ViewErrorBoundary.js';
import { UpdateToast } from './UpdateToast.js';
import { WorkbenchRoot } from './WorkbenchRoot.js';

export const AppRoot = () => (
  <ViewErrorBoundary scope="app">
    <KitProvider>
      <WorkbenchRoot />
      <UpdateToast />
      <Toaster />
    </KitProvider>
  </ViewErrorBoundary>
);

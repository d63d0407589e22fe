import { KitProvider } from '../kit/provider.js';
import { Toaster } from '../kit/toaster.js';
import { ViewErrorBoundary } from '../shared/ViewErrorBoundary.js';
import { WorkbenchRoot } from './WorkbenchRoot.js';

export const AppRoot = () => (
  <ViewErrorBoundary scope="app">
    <KitProvider>
      <WorkbenchRoot />
      <Toaster />
    </KitProvider>
  </ViewErrorBoundary>
);

import './policy.js';
import './theme.css';
import { createRoot } from 'react-dom/client';
import { KitProvider } from './kit/provider.js';
import { Start } from './app/Start.js';

const dark = matchMedia('(prefers-color-scheme: dark)');
const paint = () => document.documentElement.classList.toggle('dark', dark.matches);
dark.addEventListener('change', paint);
paint();

createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <Start />
  </KitProvider>,
);

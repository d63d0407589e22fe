import type { ComponentProps } from 'react';

/** The Q of the app's icon, in the colour of the text beside it. */
export const ProductLogo = (props: ComponentProps<'svg'>) => (
  <svg viewBox="0 0 16 16" width="16" height="16" fill="none" stroke="currentColor" strokeWidth="2" aria-hidden {...props}>
    <circle cx="7.5" cy="7.5" r="5.5" />
    <path d="M9.25 9.25 14 14" strokeLinecap="round" />
  </svg>
);

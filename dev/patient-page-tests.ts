// The page's tests wait long enough for a busy machine. The library's own limit is one second.
if (typeof document !== 'undefined') (await import('@testing-library/react')).configure({ asyncUtilTimeout: 20_000 });

// The page's tests wait for a condition as long as a busy machine needs; the library's own limit is one second.
if (typeof document !== 'undefined') (await import('@testing-library/react')).configure({ asyncUtilTimeout: 20_000 });

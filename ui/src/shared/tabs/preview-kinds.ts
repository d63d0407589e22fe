// Which files can be previewed in the app, and how.

const IMAGE_MIME_TYPES: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['svg', 'image/svg+xml'],
  ['bmp', 'image/bmp'],
  ['ico', 'image/x-icon'],
  ['avif', 'image/avif'],
]);
const TEXT_EXTENSIONS = new Set(
  (
    'txt md markdown log csv tsv json jsonc yaml yml toml ini env xml html htm css scss less js jsx mjs cjs ts tsx vue php py ' +
    'rb go rs java kt swift c h cpp hpp cs sh bash zsh ps1 sql graphql dockerfile makefile gitignore lock conf diff patch'
  ).split(' '),
);

/** A name without a dot counts as an extension: "Dockerfile" gives "dockerfile". */
export function fileExtension(path: string): string {
  const name = path.split(/[/\\]/).at(-1)!.toLowerCase();
  return name.slice(name.lastIndexOf('.') + 1);
}

export function previewKindOf(name: string): 'image' | 'pdf' | 'text' | null {
  const extension = fileExtension(name);
  if (IMAGE_MIME_TYPES.has(extension)) return 'image';
  if (extension === 'pdf') return 'pdf';
  return TEXT_EXTENSIONS.has(extension) ? 'text' : null;
}

export function mimeTypeOf(name: string): string {
  const extension = fileExtension(name);
  return extension === 'pdf' ? 'application/pdf' : (IMAGE_MIME_TYPES.get(extension) ?? 'text/plain');
}

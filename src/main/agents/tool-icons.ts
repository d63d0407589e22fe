// The tools' own icons, read from their installations, since the app contains none. Where one is missing, the page has its own.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ToolIconMap } from '../../contract/tools.js';
import { run as runProgram } from '../../system/run.js';

/**
 * This holds for each program run. The Windows lookup makes up to two, so it may take 16 seconds.
 */
const LOOKUP_TIMEOUT_MS = 8000;
const ICON_SIZE_PX = 32;
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;
const LOGO = 'Square44x44Logo';

/**
 * The keys are icon ids. The values are package names, which also label the lines of the first
 * PowerShell run, where `windowsIcons` looks them up.
 */
const STORE_PACKAGES = { claude: 'Claude', codex: 'OpenAI.Codex' };
const MAC_APPS = {
  orca: '/Applications/Orca.app',
  t3code: '/Applications/T3 Code (Alpha).app',
  solo: '/Applications/Solo.app',
  claude: '/Applications/Claude.app',
  codex: '/Applications/Codex.app',
  cursor: '/Applications/Cursor.app',
};

function windowsExecutables(env: NodeJS.ProcessEnv): Record<string, string> {
  const local = env['LOCALAPPDATA'] ?? '';
  const system32 = join(env['SystemRoot'] || 'C:\\Windows', 'System32');
  return {
    orca: join(local, 'Programs/orca/Orca.exe'),
    t3code: join(local, 'Programs/t3code/T3 Code (Alpha).exe'),
    solo: join(local, 'Solo/Solo.exe'),
    powershell: join(system32, 'WindowsPowerShell/v1.0/powershell.exe'),
    cmd: join(system32, 'cmd.exe'),
    wsl: join(system32, 'wsl.exe'),
    'git-bash': 'C:\\Program Files\\Git\\git-bash.exe',
    cursor: join(local, 'Programs/cursor/Cursor.exe'),
  };
}

/** Takes "id|path" arguments and prints "id|base64" lines, with the icon that Finder shows. */
const MAC_ICON_SCRIPT = `ObjC.import('AppKit');
function run(apps) {
  return apps.map(app => {
    const [id, path] = app.split('|');
    const image = $.NSImage.alloc.initWithSize($.NSMakeSize(${ICON_SIZE_PX}, ${ICON_SIZE_PX}));
    image.lockFocus;
    $.NSWorkspace.sharedWorkspace.iconForFile(path).drawInRect($.NSMakeRect(0, 0, ${ICON_SIZE_PX}, ${ICON_SIZE_PX}));
    image.unlockFocus;
    const bitmap = $.NSBitmapImageRep.imageRepWithData(image.TIFFRepresentation);
    return id + '|' + bitmap.representationUsingTypeProperties($.NSBitmapImageFileTypePNG, $()).base64EncodedStringWithOptions(0).js;
  }).join('\\n');
}`;

/** PowerShell also ends a string at a typographic quote. */
const quoted = (text: string) => `'${text.replace(/['\u2018-\u201B]/g, '$&$&')}'`;

// PowerShell statements that leave a picture in $bitmap.
const iconOfExecutable = (path: string) => `$bitmap = [Drawing.Icon]::ExtractAssociatedIcon(${quoted(path)}).ToBitmap()`;
/**
 * Scales a logo of any size to the icon size, so a file of 256 pixels is printed as a picture of
 * 32.
 */
const scaledLogo = (path: string) =>
  [
    `$bitmap = New-Object Drawing.Bitmap ${ICON_SIZE_PX}, ${ICON_SIZE_PX}`,
    '$canvas = [Drawing.Graphics]::FromImage($bitmap)',
    "$canvas.InterpolationMode = 'HighQualityBicubic'",
    `$canvas.DrawImage([Drawing.Image]::FromFile(${quoted(path)}), 0, 0, ${ICON_SIZE_PX}, ${ICON_SIZE_PX})`,
  ].join('; ');

/**
 * Each picture has its own `try`, so one that cannot be read prints no line and the others still
 * follow. The id and the data are one expression, for example "claude|AA", so a failure leaves no
 * half line.
 */
const printBitmap = (id: string, draw: string) =>
  `try { ${draw}; $png = New-Object IO.MemoryStream; $bitmap.Save($png, [Drawing.Imaging.ImageFormat]::Png); ` +
  `${quoted(`${id}|`)} + [Convert]::ToBase64String($png.ToArray()) } catch {}`;

/**
 * A folder that is missing or cannot be read counts as empty, so the caller simply goes on to its
 * next choice.
 */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** "lightunplated" is drawn for light backgrounds, "unplated" for dark ones. */
function storeLogoPath(packageFolder: string, variant: 'lightunplated' | 'unplated'): string | undefined {
  // "targetsize-256" gives 256. A name without a size gives 0 and so sorts last.
  const sizeOf = (name: string) => Number(/targetsize-(\d+)/.exec(name)?.[1] ?? 0);
  // Packages differ in how they spell this folder, which matters where the file system tells upper
  // from lower case.
  for (const assets of ['assets', 'Assets'].map(name => join(packageFolder, name))) {
    const logos = namesIn(assets).filter(name => name.startsWith(LOGO) && name.endsWith('.png'));
    // The dot after the variant leaves out names that go on with a further qualifier.
    const [largest] = logos.filter(name => name.includes(`_altform-${variant}.`)).sort((a, b) => sizeOf(b) - sizeOf(a));
    // These two names carry no variant, so a package that has only them gives the same file for
    // light and dark. `readIcons` then drops the dark copy.
    const logo = largest ?? [`${LOGO}.scale-200.png`, `${LOGO}.png`].find(name => logos.includes(name));
    if (logo) return join(assets, logo);
  }
  return undefined;
}

const existing = (paths: Record<string, string>) => Object.entries(paths).filter(([, path]) => existsSync(path));

export interface IconOptions {
  env: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  run?: (...call: Parameters<typeof runProgram>) => Promise<{ stdout: string }>;
}

/** The returned function looks for the icons once, and never fails. */
export function createToolIcons({ env, platform = process.platform, run = runProgram }: IconOptions) {
  /** Returns the "name|value" lines that a program prints, even if it fails half-way. */
  async function pairsFrom(program: string, args: string[]): Promise<Map<string, string>> {
    const { stdout } = await run(program, args, { timeLimit: LOOKUP_TIMEOUT_MS, outputLimit: MAX_OUTPUT_BYTES });
    // `trim` removes the "\r" of Windows line ends, which would otherwise become part of a path. A
    // line such as "solo|" has an empty value and is left out.
    const lines = stdout.split('\n').map(line => line.trim().split('|'));
    return new Map(lines.flatMap(([name, value]) => (name && value ? [[name, value] as const] : [])));
  }
  const powerShell = (statements: string[]) =>
    pairsFrom('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', statements.join('; ')]);

  async function windowsIcons(): Promise<Map<string, string>> {
    // The first run only asks where the packages are installed, since their logos have to be
    // chosen from the files there. A package that is not installed prints no line.
    const folders = await powerShell(
      Object.values(STORE_PACKAGES).map(
        name =>
          `Get-AppxPackage -Name ${quoted(name)} | Select-Object -First 1 | ForEach-Object { ${quoted(`${name}|`)} + $_.InstallLocation }`,
      ),
    );
    // Paths that do not exist are dropped here, so the script spends no time on them.
    const statements = existing(windowsExecutables(env)).map(([id, path]) => printBitmap(id, iconOfExecutable(path)));
    for (const [id, name] of Object.entries(STORE_PACKAGES)) {
      const folder = folders.get(name);
      const light = folder && storeLogoPath(folder, 'lightunplated');
      const dark = folder && storeLogoPath(folder, 'unplated');
      if (light) statements.push(printBitmap(id, scaledLogo(light)));
      if (dark) statements.push(printBitmap(`${id}@dark`, scaledLogo(dark)));
    }
    // The assembly has to be loaded before the first statement that uses its drawing types. With
    // nothing to draw, no second PowerShell starts.
    return statements.length > 0 ? powerShell(['Add-Type -AssemblyName System.Drawing', ...statements]) : new Map();
  }

  async function macIcons(): Promise<Map<string, string>> {
    // Each app becomes one argument, such as "solo|/Applications/Solo.app". It needs no quoting,
    // since it is not part of the script's text.
    const apps = existing(MAC_APPS).map(app => app.join('|'));
    return apps.length > 0 ? pairsFrom('osascript', ['-l', 'JavaScript', '-e', MAC_ICON_SCRIPT, ...apps]) : new Map();
  }

  async function readIcons(): Promise<ToolIconMap> {
    // All platforms but Windows take the second way. Where none of the app paths exist, it starts
    // no program and the result is empty.
    const images = await (platform === 'win32' ? windowsIcons() : macIcons());
    // With "codex|CC" and "codex@dark|CC", only `codex` is kept. A dark icon without a plain one
    // stays, since its data then differs from `undefined`.
    const repeatsPlainIcon = (id: string) => id.endsWith('@dark') && images.get(id) === images.get(id.replace('@dark', ''));
    const kept = [...images].filter(([id]) => !repeatsPlainIcon(id));
    return Object.fromEntries(kept.map(([id, base64]) => [id, `data:image/png;base64,${base64}`]));
  }

  let icons: Promise<ToolIconMap> | undefined;
  // Keeps the promise and not its result, so calls made during the lookup share it. Tools
  // installed later get no icon until a new function is created.
  return () => (icons ??= readIcons());
}

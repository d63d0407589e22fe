// Starts the local bridge alone, without a window: bridge-main.js DESKTOP_SERVER [V4_SERVER], such as the two stand-ins.
// Prints where it listens and the configuration file that agent tools take, one a line.
import { rmSync } from 'node:fs';
import { openBridge } from './bridge.js';

const [server, live] = process.argv.slice(2);
if (!server) throw new Error('Usage: bridge-main.js DESKTOP_SERVER [V4_SERVER]');
const { bridge, userData } = await openBridge(server, live);
process.once('exit', () => rmSync(userData, { recursive: true }));
process.once('SIGTERM', () => process.exit());
await bridge.startBridge();
const { mcpUrl, claudeConfig } = bridge.bridgeInfo()!;
console.log(`${mcpUrl}\n${claudeConfig}`);

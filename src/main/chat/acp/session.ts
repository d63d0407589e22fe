// Opens or reopens an agent's session, with the bridge as its MCP server, and with the requested model and effort.
import type { AcpCli } from '../../../contract/chat.js';
import { recordOf, textOf } from '../../../contract/values.js';
import { RESULTS_HEADER, STRUCTURED_RESULTS } from '../../bridge/info.js';
import type { Settings } from '../../settings.js';
import type { TurnPlan } from '../driver.js';
import { saveAcpModels, usableModels } from '../models.js';
import type { ChatTurn, OutputRecord } from '../turn.js';
import { ACP_AGENTS } from './agents.js';
import type { Connection } from './connection.js';
import { BRIDGE_NAME } from './permissions.js';
import { sessionModels } from './session-models.js';

const ACP_PROTOCOL_VERSION = 1;
/**
 * The agent may ask this side for file contents, but it is offered neither writing nor a terminal.
 */
const CLIENT_CAPABILITIES = { fs: { readTextFile: true, writeTextFile: false }, terminal: false };

/**
 * Builds the entry that lets the agent reach the bridge over HTTP. Spreading false adds nothing,
 * so a header whose condition fails is absent, not empty. A Gemini chat with read access gets all
 * four headers, while another agent with other access gets only the first two.
 */
function bridgeServer({ bridge, request }: TurnPlan): object {
  const headers = {
    Authorization: `Bearer ${bridge.token}`,
    [bridge.originHeader]: bridge.chatOrigin,
    ...(request.access === 'read' && { [bridge.accessHeader]: bridge.readAccess }),
    ...(request.cli === 'gemini' && { [RESULTS_HEADER]: STRUCTURED_RESULTS }),
  };
  const pairs = Object.entries(headers).map(([name, value]) => ({ name, value }));
  return { type: 'http', name: BRIDGE_NAME, url: bridge.leanMcpUrl, headers: pairs };
}

/**
 * Call open() first and let it finish, because configure() sends the id that open() stores and
 * reads the models from the answer that open() returns.
 */
export class AcpSession {
  /** Empty until the session is open. */
  id = '';
  /** The agent is repeating the history of the reopened session. */
  isLoading = false;

  constructor(
    private readonly turn: ChatTurn,
    private readonly plan: TurnPlan,
    private readonly connection: Connection,
  ) {}

  /** Returns the agent's answer about the session. */
  async open(): Promise<OutputRecord> {
    const { turn, plan, connection } = this;
    const hello = { protocolVersion: ACP_PROTOCOL_VERSION, clientCapabilities: CLIENT_CAPABILITIES };
    // This call has to come first, since its answer decides which servers, images and kind of
    // session can be requested.
    const { agentCapabilities } = await connection.call('initialize', hello);
    const { mcpCapabilities, promptCapabilities, loadSession } = recordOf(agentCapabilities);
    const hasBridge = recordOf(mcpCapabilities)['http'] === true;
    // A missing bridge only costs the tools, so the chat goes on with an empty server list. Images
    // that the agent cannot take end the attempt before any session exists.
    if (!hasBridge) this.#notice('cannot connect to the Quorvel tools (it has no HTTP MCP support).');
    if (plan.images && recordOf(promptCapabilities)['image'] !== true)
      throw new Error(`${turn.name} cannot take images in chat.`);

    const setup = { cwd: plan.cwd, mcpServers: hasBridge ? [bridgeServer(plan)] : [] };
    // A failed reopening yields null and falls through to a new session with the same setup.
    const reopened = loadSession === true && plan.request.resume && (await this.#reopen(setup));
    if (reopened) return reopened;
    const opened = await connection.call('session/new', setup);
    this.id = textOf(opened['sessionId']);
    // Without an id, no later call could name the session.
    if (!this.id) throw new Error('The agent did not open a session. Try again.');
    return opened;
  }

  /** Switches to the requested model and effort if the agent offers them, and reports the session to the page. */
  async configure(opened: OutputRecord, cli: AcpCli, settings: Settings): Promise<void> {
    const { mode } = ACP_AGENTS[cli];
    if (mode) await this.connection.call('session/set_mode', { sessionId: this.id, modeId: mode });
    const { models, current, modelOption, effort } = sessionModels(opened);
    const { model: wanted, effort: wantedEffort } = this.plan.request;
    // An agent that lists no models leaves the saved list as it was.
    if (models.length > 0) saveAcpModels(settings, cli, usableModels(models));

    // Holds what the page is told. If "a" is current and "b" is wanted, it becomes "b" once the
    // switch succeeds, but stays "a" with a notice if "b" is not offered.
    let model = current;
    if (wanted && wanted !== current) {
      if (models.some(({ value }) => value === wanted)) {
        if (modelOption === undefined) await this.connection.call('session/set_model', { sessionId: this.id, modelId: wanted });
        else await this.#setOption(modelOption, wanted);
        model = wanted;
      } else this.#notice(`does not offer the model ${wanted}, so its default is used.`);
    }
    // An effort that the agent does not offer is skipped without a notice.
    if (wantedEffort && effort?.values.includes(wantedEffort)) await this.#setOption(effort.option, wantedEffort);
    // Comes last, so a rejected call above means that the page gets no session event.
    this.turn.emit({ type: 'session', sessionId: this.id, ...(model && { model }), models: usableModels(models) });
  }

  async #reopen(setup: object): Promise<OutputRecord | null> {
    const sessionId = this.plan.request.resume;
    const load = () => this.connection.call('session/load', { sessionId, ...setup });
    // Set before the call, because the history arrives while the loading is still pending.
    this.isLoading = true;
    try {
      // The agent's error does not say whether the session is gone, or whether the failure may pass. So it is tried twice.
      const loaded = await load().catch(load);
      // Stored only after success, so two failed attempts leave the id empty for open() to fill.
      this.id = sessionId;
      return loaded;
    } catch {
      this.turn.tellNewSession();
      return null;
    } finally {
      // Also runs after a failure, or updates of the new session would count as repeated history.
      this.isLoading = false;
    }
  }

  #setOption(configId: string, value: string): Promise<unknown> {
    return this.connection.call('session/set_config_option', { sessionId: this.id, configId, value });
  }

  #notice(predicate: string): void {
    this.turn.emit({ type: 'notice', text: `${this.turn.name} ${predicate}` });
  }
}

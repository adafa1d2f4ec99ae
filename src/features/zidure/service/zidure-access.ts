import { asText } from "#core/json.ts";
import { turnedAwayTitles } from "#features/messaging/connection/relay-connection.ts";
import type { RequestClient } from "#net/exchange.ts";
import type { PowSolution } from "#net/pow-solver.ts";
import { EchoVerified } from "#records/zidure/verified-marks.ts";
import { Keeper } from "../state/kept-document.ts";
import { flag, optional, textOr } from "../state/kept-forms.ts";
import { type EchoApi, echoApi } from "./echo-api.ts";
import { EchoApiError } from "./echo-api-error.ts";
import { homeOf, movedClient } from "./moved-client.ts";
import { notForWork, switchedOff } from "./refusal-texts.ts";

/** The version of the terms that the user has to have agreed to. */
const terms = "2026-11-15";

/** The way to the public service, and whether the user and the relay let anybody go there. */
export class ZidureAccess extends Keeper {
  /** Whom the service has verified, as its answers tell. */
  readonly verified = new EchoVerified();
  /** Whether businesses can sign in to advertise, and book. Known once the relay has said so. */
  portalOpen = false;
  broadcastsOpen = false;
  #consent = "";
  /** Ends what is asked when the lock closes. */
  #session = ended();
  readonly #valve = this.document.keep("valve", textOr("off"));
  readonly #open = this.document.keep("open", flag);
  readonly #origin = this.document.keep("origin", optional(originOf));

  readonly #http = this.app.program.http.apart();
  readonly #voiceHttp = this.app.program.http.apart();

  /** Reading goes this way, and whatever is done under a mark. */
  readonly echoApi = this.#api(this.#following(this.#http), () => this.serviceUrl);
  /** For the @handle alone: on a connection with a mark, the service would see that both are the same person. */
  readonly voiceApi = this.#api(this.#following(this.#voiceHttp), () => this.serviceUrl);
  /**
   * For asking whose key something is. Where the key came sealed, on a connection with a mark the service would see in which community
   * its owner is.
   */
  readonly keysApi = this.#api(this.#following(this.app.program.http.apart()), () => this.serviceUrl);
  /** For the wallet alone: on a connection with anything else, its coins could be traced to it. */
  readonly velmApi = this.#api(this.#following(this.app.program.http.apart()), () => this.serviceUrl);
  /** For calls that carry the account's token, which only its relay may see. */
  readonly echoSignApi = this.#api(this.app.program.http, () => this.app.connection.relayUrl);

  override async load(): Promise<void> {
    this.#consent = await this.app.secureStore.echoConsent.read();
  }

  override storeOpened(): void {
    this.#session = new AbortController();
    this.adoptEchoValve();
  }

  override storeClosed(): void {
    this.#session.abort();
  }

  override stop(): void {
    this.#session.abort();
  }

  override joined(): void {
    this.adoptEchoValve();
  }

  /** Where the service is now. */
  get serviceUrl(): string {
    return this.echoOrigin ?? this.app.connection.relayUrl;
  }

  /** Where it has moved to; nothing while it is at the relay. */
  get echoOrigin(): string | undefined {
    return this.#origin.value;
  }

  get echoValve(): string {
    return this.#valve.value;
  }

  /** The relay has the public side open. */
  get echoOpen(): boolean {
    return this.#open.value;
  }

  get echoConsented(): boolean {
    return this.#consent === terms;
  }

  get publicEchoesAvailable(): boolean {
    return this.publicGate === undefined;
  }

  /** Why nothing of the public side may be used now. */
  get publicGate(): string | undefined {
    if (this.app.orgs.isWorkAccount) return notForWork;
    if (this.app.connection.isRemoved) return turnedAwayTitles.device_removed;
    if (!this.echoConsented) return "Agree to how Zidure works first — open the Zidure tab.";
    return this.echoOpen ? undefined : switchedOff;
  }

  async acceptEchoConsent(): Promise<void> {
    if (this.echoConsented) return;
    await this.app.secureStore.echoConsent.save(terms);
    this.#consent = terms;
    this.app.log("echo", "consent_agreed", { v: terms });
    this.app.changed();
    this.app.aside("zidure_refresh_fail", this.app.zidure.refreshes.refreshAttunedPublic({ force: true }));
  }

  /** Takes over what the relay has said when it let this device in. */
  adoptEchoValve(): void {
    const { log, relayChannel } = this.app;
    const said = relayChannel?.joined ? relayChannel.settings : undefined;
    if (said?.echoesPublic === undefined || !this.document.isOpen) return;
    const { echoesBroadcasts, echoesBusiness, echoesOpen, echoesPublic } = said;
    const echoesOrigin = originOf(said.echoesOrigin);
    if (echoesBusiness !== this.portalOpen || echoesBroadcasts !== this.broadcastsOpen) {
      this.portalOpen = echoesBusiness;
      this.broadcastsOpen = echoesBroadcasts;
      this.app.changed();
    }
    const isKnown = echoesPublic === this.echoValve && echoesOrigin === this.echoOrigin;
    if (isKnown && echoesOpen === this.echoOpen) return;
    if (echoesOrigin && echoesOrigin !== this.echoOrigin) log("echo", "origin_moved");
    if (echoesOpen !== this.echoOpen) log("echo", echoesOpen ? "valve_open" : "valve_closed");
    this.#valve.value = echoesPublic;
    this.#open.value = echoesOpen;
    this.#origin.value = echoesOrigin;
    this.#keep();
  }

  /**
   * For what nobody signs in an echo. Only its owner looks at the same profile again and again, so the user's own goes the way of
   * their @handle, and the service doesn't see it beside their marks.
   */
  apiIn(echo: string): EchoApi {
    return echo === this.app.zidure.profile.ownVoice?.id ? this.voiceApi : this.echoApi;
  }

  /**
   * Makes a request with a proof of work, if the service asks for one. When the service has moved meanwhile, the request is
   * made once more with a proof for the new place. `api` is the one that the request uses.
   */
  async echoProved<Result>(
    request: (proof: PowSolution | undefined) => Promise<Result>,
    api: EchoApi = this.echoApi,
  ): Promise<Result> {
    const { echoOrigin } = this;
    try {
      return await request(await this.#pow(api));
    } catch (error) {
      const isMoved = this.echoOrigin !== echoOrigin;
      if (!(error instanceof EchoApiError && error.code === "pow" && isMoved)) throw error;
      this.app.log("echo", "pow_reasked");
      return request(await this.#pow(api));
    }
  }

  #pow(api: EchoApi): Promise<PowSolution | undefined> {
    // The task is handed back with the request, so it has to come the same way.
    const http = api === this.voiceApi ? this.#voiceHttp : this.#http;
    return this.app.program.powSolver.fetchAndSolve(this.serviceUrl, http, { signal: this.#session.signal });
  }

  /** A client that goes along when the service moves. */
  #following(client: RequestClient): RequestClient {
    return movedClient(
      client,
      () => this.app.connection.relayUrl,
      (origin) => this.#movedTo(origin),
    );
  }

  #api(client: RequestClient, relayUrl: () => string): EchoApi {
    const { clock, connection, secureStore } = this.app;
    const ended = () => this.#session.signal;
    // The service knows no devices, so one that was removed from the account keeps itself out.
    const send: RequestClient["send"] = async (request) => {
      if (connection.isRemoved) throw new EchoApiError("device_removed", 403);
      return client.send(request);
    };
    return echoApi({
      client: { send },
      clock,
      relayUrl,
      get ended() {
        return ended();
      },
      token: () => secureStore.token.read(),
      deviceToken: async () => undefined,
      learn: (answer) => this.verified.learn(answer),
    });
  }

  #movedTo(origin: string): void {
    if (origin === this.echoOrigin) return;
    this.#origin.value = origin;
    this.app.log("echo", "origin_moved", { via: "421" });
    this.#keep();
  }

  #keep(): void {
    this.document.save();
    this.app.changed();
  }
}

/** Paths are appended to it, so it may have none of its own. */
function originOf(text: unknown): string | undefined {
  return homeOf(asText(text))?.origin;
}

function ended(): AbortController {
  const over = new AbortController();
  over.abort();
  return over;
}

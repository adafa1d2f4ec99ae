import { Family } from "../app/family.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import { RelayChannel } from "../net/relay-channel.ts";
import type { RelayEvent } from "../net/relay-event.ts";
import { RelayProtocol } from "../net/relay-protocol.ts";
import { SealedLane } from "../net/sealed-lane.ts";
import { Inbox } from "./inbox.ts";
import { effectiveRelayUrl } from "./relay-address.ts";

export type RelayStatus = "offline" | "registering" | "registered" | "error";

/** Keeps the line to the relay and hands on what comes over it. */
export class RelayLink extends Family {
  /** Where the account's relay is. */
  relayUrl = this.app.program.build.relay;
  relayStatus: RelayStatus = "offline";
  /** Shown to the user beside the status. */
  relayErrorText: string | undefined;
  /** Whether the relay answered when it was last asked; not known before. */
  relayAnswers: boolean | undefined;
  /** The relay has let this device in, and the connection stands. */
  channelJoined = false;
  /** With which the link has signed in. */
  channelIdentity: VelmuraIdentity | undefined;
  readonly protocol = new RelayProtocol();
  readonly #inbox = new Inbox(this.app, () => this.#storeIsOpen);
  #storeIsOpen = false;
  #connecting = false;

  async load(): Promise<void> {
    const { program, secureStore } = this.app;
    this.relayUrl = effectiveRelayUrl(await secureStore.relayUrl.read(), program.build.relay);
    this.#askRelay();
  }

  stop(): void {
    this.app.relayChannel?.dispose();
    this.app.relayChannel = undefined;
  }

  /** Opens what had to wait for the history. */
  drainPreHydrationInbox(): void {
    this.#storeIsOpen = true;
    this.#inbox.drain();
  }

  /** Opens the link when there is none and the account may have one. */
  async connectChannel(): Promise<void> {
    if (this.app.relayChannel || this.#connecting) return;
    this.#connecting = true;
    try {
      await this.#connect();
    } finally {
      this.#connecting = false;
    }
  }

  async #connect(): Promise<void> {
    const { devices, ended, identity, secureStore } = this.app;
    const [accountId, token] = [await secureStore.accountId.read(), await secureStore.token.read()];
    if (!identity) return this.app.log("relay", "connect_skip", { why: "no_identity" });
    if (!accountId || !token) return;
    this.channelIdentity = identity;
    await devices.ensureDeviceId();
    if (!ended.aborted) this.#open(accountId, token);
  }

  #open(accountId: string, token: string): void {
    const { clock, devices, program, sealing } = this.app;
    const { build, http, netMeter, powSolver, platform } = program;
    const { protocol, relayUrl } = this;
    const parts = { build, clock, http, log: platform.log, netMeter, powSolver, protocol };
    const lane = new SealedLane(parts, { relayUrl, onEvent: () => {} });
    const channel = new RelayChannel(parts, {
      ...{ accountId, relayUrl, token, lane },
      deviceId: devices.deviceId,
      seal: (to, ciphertext, device) => sealing.sealFor(to, ciphertext, device),
      onEvent: (event) => this.#onRelayEvent(event),
    });
    this.app.relayChannel = channel;
    lane.connect();
    channel.connect();
    this.app.aside("device_record", devices.ensureDeviceRecord());
  }

  #onRelayEvent(event: RelayEvent): void {
    switch (event.type) {
      case "joined":
        this.channelJoined = true;
        this.app.log("relay", "channel_joined");
        this.app.aside("joined_fail", this.app.tell("joined"));
        break;
      case "message":
        this.#inbox.take(event.data);
        return;
      case "error":
      case "closed":
      case "reconnecting":
        this.channelJoined = false;
        break;
    }
    this.app.changed();
  }

  async #askRelay(): Promise<void> {
    this.relayAnswers = await this.app.relay.health();
    this.app.changed();
  }
}

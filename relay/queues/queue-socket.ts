import type { WebSocket } from "ws";
import { minute } from "#core/durations.ts";
import { OncePer } from "#core/once-per.ts";
import { isOver } from "#platform/over.ts";
import type { Caller } from "../accounts/tokens.ts";
import type { Relay } from "../relay.ts";
import type { Fields } from "../server/requests/calls.ts";
import { FrameSocket } from "../server/requests/frames.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { Connection } from "../server/shares/shares.ts";
import { shown } from "./envelopes.ts";

/** Envelopes are sent so many at a time; the next ones wait until the connection has taken them. */
const pageSize = 16;
/** With so many bytes still unsent, passing events such as typing are dropped: they would come too late. */
const mostAhead = 4_000_000;
/** What somebody says or asks about right now. */
const signs = new Set(["typing", "presence:get", "presence:get_many"]);
/** Whom a device has in sight it asks about every 20 or 45 seconds. */
const inSightFor = 100_000;
/** More than a window shows in that time. */
const mostInSight = 256;

/** A device's live link: brings what waits for it, and takes what it has to say as itself. */
export class QueueSocket extends FrameSocket {
  readonly account: string;
  readonly device: string;
  hidden = false;
  /** It was told of a call server when it joined. */
  knowsCallServer = false;
  readonly number = this.relay.online.next();
  /** The last envelope that went out here. */
  #sent = 0;
  #more = false;
  #delivering = false;
  /** About whom this device has asked lately. */
  readonly #asked = new OncePer(this.relay.clock, inSightFor, mostInSight);

  constructor(
    relay: Relay,
    socket: WebSocket,
    connection: Connection,
    readonly caller: Caller,
    /** It comes from another computer, through a proxy. */
    readonly isOutside: boolean,
  ) {
    super(relay, socket, connection, `queue:${caller.account}`);
    this.account = caller.account;
    this.device = caller.device;
    socket.once("close", () => {
      relay.online.remove(this);
      const { account, device } = this;
      if (!this.joined) return;
      try {
        relay.devices.seen(account, device);
        this.#tellGone();
        // What was sent into a connection that was already ending has reached nobody.
        relay.push.wakeIfWaiting({ account, device });
      } catch (error) {
        relay.failed("queue", error);
      }
    });
  }

  /** Sends what waits, in order and as fast as the connection takes it. */
  async deliver(): Promise<void> {
    this.#more = true;
    if (this.#delivering || !this.joined) return;
    this.#delivering = true;
    // Whatever wrote it may still be undone as a whole, and its number be given to another envelope.
    await Promise.resolve();
    try {
      while (this.#more && this.open) await this.connection.bring(() => this.#deliverPage());
    } catch (error) {
      // What was read may not have reached the disk. The device gets what did when it joins again.
      if (!isOver(error)) this.relay.failed("queue", error);
      this.close();
    }
    this.#delivering = false;
  }

  async #deliverPage(): Promise<void> {
    const { envelopes, store } = this.relay;
    const page = envelopes.waiting(this.account, this.device, this.#sent, pageSize);
    this.#more = page.length > 0;
    this.#sent = page.at(-1)?.id ?? this.#sent;
    await store.onDisk();
    await Promise.all(page.map((envelope) => this.#pass("message:new", shown(envelope))));
  }

  /** Sends a passing event, which isn't stored. A device that isn't reading misses it. */
  emit(event: string, payload: Fields): void {
    if (this.joined && this.unread < mostAhead) this.#pass(event, payload);
  }

  async #pass(event: string, payload: Fields): Promise<void> {
    const { test } = this.relay;
    if (test) await test.pass(this.account, event, () => this.send(event, payload));
    else await this.send(event, payload);
  }

  protected join(given: Given): Fields {
    const { devices, features, limits, online, putBackAt, test, tokens, zidure } = this.relay;
    test?.refuseJoin();
    tokens.refuseEnded(this.caller);
    devices.refuseStranger(this.caller, given.text("device_id"));
    this.relay.numberCheck.refuseUnverified(this.account);
    online.add(this);
    this.#hide(given.maybeText("pres") === "private");
    this.#sent = 0;
    devices.seen(this.account, this.device);
    const offer = this.relay.callServer.offerTo(this.isOutside);
    this.knowsCallServer = offer.calls !== undefined;
    return {
      caps: ["send_batch"],
      sealed_only: features.has("sealed_only"),
      limits: { media_bytes: limits.mediaBytes, one_request_bytes: limits.oneRequestBytes },
      groups: { sender_keys: true },
      echoes: zidure.announced,
      ...(putBackAt !== undefined && { put_back: putBackAt }),
      ...offer,
      proto: {
        v: 1,
        min: 1,
        caps: ["send_batch", "ephemeral", "presence_many", "chunked_media"].filter((cap) =>
          features.has(cap),
        ),
      },
    };
  }

  protected override ready(): void {
    const { account, device } = this;
    const cid = this.relay.push.declinedAsleep({ account, device });
    // Before its offer comes.
    if (cid) this.emit("ring:done", { cid });
    this.deliver();
  }

  protected push(event: string, given: Given): void {
    const { envelopes, online, push } = this.relay;
    if (signs.has(event) && !this.#maySign()) return;
    switch (event) {
      case "message:send":
      case "message:send_batch":
        envelopes.accept(`queue ${this.account}`, this.address, given, this.account);
        return;
      case "message:ack":
        envelopes.acknowledge(this.account, this.device, given.text("id"));
        return;
      case "receipt":
        online.emit(given.text("to").toLowerCase(), "receipt", {
          from: this.account,
          id: given.text("id"),
          kind: given.text("kind"),
        });
        return;
      case "typing":
        online.emit(given.text("to").toLowerCase(), "typing", {
          from: this.account,
          state: given.text("state"),
        });
        return;
      case "ring:done":
        push.ringDone(this.account, given.text("cid"));
        return;
      case "presence:mode":
        this.#hide(given.flag("private"));
        return;
      case "presence:get":
        this.emit("presence:state", this.#presence(given.text("account_id")));
        return;
      case "presence:get_many":
        this.emit("presence:states", {
          states: given.texts("account_ids", 64).map((account) => this.#presence(account)),
        });
        return;
      default:
        throw new Refusal(404, "unknown_event");
    }
  }

  /** What is too much of these is dropped: nobody waits for it, and others would have to read it. */
  #maySign(): boolean {
    const { limits, shares } = this.relay;
    return shares.allows("signs", this.connection.line.name, limits.signsPerMinute, minute);
  }

  #hide(on: boolean): void {
    this.hidden = on;
    this.relay.devices.setHiding(this.account, this.device, on);
  }

  /**
   * Programs ask only about their users' contacts. So two people see each other here once both have asked, and a stranger or a former
   * friend learns nothing: not even that somebody is away, which would tell when they come.
   */
  #presence(given: string): Fields {
    const account = given.toLowerCase();
    this.#asked.note(account);
    const isSeen =
      this.relay.online.of(account).some((socket) => socket.#asksAbout(this.account)) &&
      !this.#isHiding(account) &&
      !this.#isHiding(this.account);
    const version = this.relay.keys.version(account);
    return { account_id: given, online: isSeen || null, ...(version !== undefined && { kv: version }) };
  }

  /**
   * Tells others that an account is offline: a window that is closed has no time to say it. Only those hear it who could see the account
   * until now.
   */
  #tellGone(): void {
    const { account } = this;
    const { online } = this.relay;
    if (online.of(account).length > 0 || this.#isHiding(account)) return;
    for (const other of this.#asked.recent)
      for (const socket of online.of(other))
        if (socket.#asksAbout(account) && !this.#isHiding(other))
          socket.emit("presence:state", { account_id: account, online: false });
  }

  #asksAbout(account: string): boolean {
    return this.#asked.isRecent(account);
  }

  /** An account is hidden when any of its devices is, also one that is away. */
  #isHiding(account: string): boolean {
    const { devices, online } = this.relay;
    return online.of(account).some(({ hidden }) => hidden) || devices.anyHides(account);
  }
}

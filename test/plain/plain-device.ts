import { type DeviceRole, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { ed25519Pair, ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { b64u, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes, sha256, x25519Pair } from "#crypto/primitives/primitives.ts";
import type { Fields } from "#relay/server/requests/calls.ts";
import { Line } from "./plain-line.ts";

export interface Reply {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into whatever came.
  body: any;
  headers: Headers;
}

/** An account's keys, as far as a relay asks for them. */
export class PlainAccount {
  readonly signing = ed25519Pair();
  readonly identityKey = toBase64(x25519Pair().pub);
  id = "";

  sign(message: Uint8Array | string): string {
    const bytes = typeof message === "string" ? utf8(message) : message;
    return toBase64(ed25519Sign(bytes, this.signing.secret));
  }

  bundle({ oneTimePrekeys = 3 } = {}): Fields {
    const prekey = x25519Pair().pub;
    return {
      identity_key: this.identityKey,
      signing_key: toBase64(this.signing.pub),
      registration_id: 7,
      signed_prekey: { key_id: 1, public_key: toBase64(prekey), signature: this.sign(prekey) },
      one_time_prekeys: Array.from({ length: oneTimePrekeys }, (_, index) => ({
        key_id: index + 1,
        public_key: toBase64(randomBytes(32)),
      })),
    };
  }
}

/** A device that does nothing but speak to a relay. What it sends isn't sealed. */
export class PlainDevice {
  readonly keys = ed25519Pair();
  readonly id = b64u(sha256(this.keys.pub).subarray(0, 9));
  readonly spk = toBase64(randomBytes(32));
  readonly dkem = randomBytes(1568);
  token = "";
  deviceToken = "";
  /** Where a proxy says that it asks from. Without one it is on the relay's own machine. */
  address = "";

  constructor(
    /** Where it is. */
    public relay: string,
    readonly account = new PlainAccount(),
    private readonly now: () => number = Date.now,
  ) {}

  /** Another device of this account, at the same relay. */
  sibling(): PlainDevice {
    return Object.assign(new PlainDevice(this.relay, this.account, this.now), { address: this.address });
  }

  async call(
    route: string,
    body?: Fields | Uint8Array,
    headers: Record<string, string> = {},
  ): Promise<Reply> {
    const [method = "GET", path = ""] = route.split(" ");
    const answer = await fetch(this.relay + path, {
      method,
      headers: {
        ...(this.token && { authorization: `Bearer ${this.token}` }),
        ...(this.deviceToken && { "x-velmura-device": this.deviceToken }),
        ...(body && !(body instanceof Uint8Array) && { "content-type": "application/json" }),
        ...this.#behindProxy,
        ...headers,
      },
      ...(body && { body: body instanceof Uint8Array ? (body as BodyInit) : JSON.stringify(body) }),
    });
    const bytes = new Uint8Array(await answer.arrayBuffer());
    const json = answer.headers.get("content-type") === "application/json" && bytes.length > 0;
    const read = json ? JSON.parse(new TextDecoder().decode(bytes)) : bytes;
    return { status: answer.status, body: read, headers: answer.headers };
  }

  /** Makes the account, with this as its first device. */
  async signUp(): Promise<this> {
    const { body } = await this.call("POST /api/register", this.bundle());
    this.account.id = body.account_id;
    this.token = body.token;
    await this.register();
    return this;
  }

  /** What registers the account, with this device's key. */
  bundle(): Fields {
    return { ...this.account.bundle(), device_pub: toBase64(this.keys.pub) };
  }

  /** Signs in with the account's key, as somebody does who has the words. */
  async signIn(more: Fields = {}): Promise<Reply> {
    const challenge = await this.call("POST /api/login/challenge", {
      identity_key: this.account.identityKey,
    });
    if (challenge.status !== 200) return challenge;
    const asked = challenge.body;
    const signature = this.account.sign(`velmura.login.v2|${asked.challenge}|${asked.nonce}`);
    const reply = await this.call("POST /api/login/verify", {
      challenge: asked.challenge,
      signature,
      device_pub: toBase64(this.keys.pub),
      device_sig: this.signedLogin(asked.nonce, asked.account_id),
      ...more,
    });
    if (reply.body.token) this.token = reply.body.token;
    if (reply.body.device_token) this.deviceToken = reply.body.device_token;
    return reply;
  }

  /** Signs in with the device's own key, as a linked one does. */
  async signInAsDevice(): Promise<Reply> {
    const who = { account_id: this.account.id, device_id: this.id };
    const { challenge, nonce } = (await this.call("POST /api/login/device/challenge", who)).body;
    const reply = await this.call("POST /api/login/device/verify", {
      challenge,
      sig: this.signedLogin(nonce),
    });
    if (reply.status === 200) {
      this.token = reply.body.token;
      this.deviceToken = reply.body.device_token;
    }
    return reply;
  }

  signedLogin(nonce: string, account = this.account.id): string {
    const signed = utf8(`velmura.login-device.v1|${account}|${this.id}|${nonce}`);
    return toBase64(ed25519Sign(signed, this.keys.secret));
  }

  async register(more: Fields = {}): Promise<Reply> {
    const reply = await this.call("POST /api/devices", { ...this.presented(), ...more });
    if (reply.body.device_token) this.deviceToken = reply.body.device_token;
    return reply;
  }

  /** Its record, and the proof that it is the device that the record is about. */
  presented() {
    const at = Math.floor(this.now() / 1000);
    const proof = `velmura.device-auth.v1|${this.account.id}|${this.id}|${at}`;
    return {
      ...this.record(),
      is_primary: true,
      device_ts: at,
      device_proof: toBase64(ed25519Sign(utf8(proof), this.keys.secret)),
    };
  }

  /** What the account says about this device. */
  record({ label = "Linux PC", role }: { label?: string; role?: DeviceRole } = {}) {
    const pub = toBase64(this.keys.pub);
    return {
      device_id: this.id,
      device_pub: pub,
      label,
      signature: this.account.sign(`velmura.device.v1|${this.id}|${pub}|${label}`),
      spk: this.spk,
      spk_sig: this.account.sign(deviceSpk.message(this.id, this.spk)),
      cert: this.certificate(role),
    };
  }

  certificate(role: DeviceRole = "holder"): Fields {
    const msg = deviceCertMsg.cert({
      account: this.account.id,
      deviceId: this.id,
      dsk: toBase64(this.keys.pub),
      dik: toBase64(this.keys.pub),
      dspk: this.spk,
      dkem: this.dkem,
      role,
      identityEpoch: 0,
      issuedAt: Math.floor(this.now() / 1000),
    });
    return { msg, dkem: toBase64(this.dkem), sig_ed: this.account.sign(msg) };
  }

  /** The signed list in which a holder states the account's devices. */
  deviceList(seq: number, devices: PlainDevice[]): Fields {
    const arkKem = randomBytes(1568);
    const msg = deviceCertMsg.list({
      account: this.account.id,
      seq,
      identityEpoch: 0,
      issuedAt: 0,
      arkEpoch: 1,
      arkX: toBase64(randomBytes(32)),
      arkKem,
      certs: new Map(devices.map((device) => [device.id, String(device.certificate().msg)])),
      revoked: new Map(),
    });
    return { msg, ark_kem: toBase64(arkKem), sig_ed: this.account.sign(msg) };
  }

  /** Joins the queue. */
  async connect(more: Fields = {}): Promise<Line> {
    const line = await Line.open(
      `${this.relay}/socket/websocket?token=${this.token}`,
      `queue:${this.account.id}`,
      this.#behindProxy,
    );
    const proof = this.deviceToken && { device_token: this.deviceToken };
    line.joining = await line.push("phx_join", { device_id: this.id, ...proof, ...more });
    return line;
  }

  /** Joins the lane on which nobody says who they are. */
  async lane(more: Fields = {}): Promise<Line> {
    const line = await Line.open(`${this.relay}/sealed/websocket`, "sealed:lobby", this.#behindProxy);
    line.joining = await line.push("phx_join", more);
    return line;
  }

  get #behindProxy(): Record<string, string> {
    return this.address ? { "x-forwarded-for": this.address } : {};
  }
}

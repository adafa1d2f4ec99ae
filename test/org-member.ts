/*
 * Speaks to a relay as a member of an organisation and as a portal page, without an app around
 * them. A member signs a statement with their own key pair and sends the signature beside the
 * fields it speaks of. The organisation's id and directory key are state that `join` replaces, and
 * later statements and seals are made from them. The directory key travels in a circle: `portal`
 * seals it to an opened page, the page's `joinCode` wraps it under a fresh code, and another
 * member's `join` unwraps it with that code.
 */
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { type OrgCaller, orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes, x25519Pair } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Fields } from "#relay/server/requests/calls.ts";
import { PlainDevice, type Reply } from "./plain/plain-device.ts";

/** Somebody in an organisation who does nothing but speak to a relay. */
export class OrgMember {
  readonly pair = ed25519Pair();
  /**
   * Fields are set in the order written, so `pair` must stay above this.
   */
  readonly mark = b64u(this.pair.pub);
  readonly device: PlainDevice;
  /**
   * A new organisation's id and key, which `create` uses as they are. For somebody who joins
   * instead, `join` puts the real ones in their place.
   */
  org = b64u(randomBytes(16));
  directoryKey = orgSeal.newDirectoryKey();

  constructor(
    relay: string,
    readonly now: () => number,
  ) {
    this.device = new PlainDevice(relay, undefined, now);
  }

  /**
   * Made anew at each reading, so it follows `org` after a join and the day as the clock moves on.
   */
  get caller(): OrgCaller {
    return { org: this.org, mark: this.mark, day: EchoPublicCrypto.utcDay(this.now()) };
  }

  /**
   * Sealed with the key and id of the moment, so whoever joins must have set both before reading
   * it.
   */
  get entry(): string {
    return orgSeal.seal(this.directoryKey, this.org, "entry", orgSeal.entryJson(this.mark, {}));
  }

  /** Signs what a statement says, and asks for it with these fields. */
  async ask(path: string, statement: string, fields: Fields): Promise<Reply> {
    const sig = EchoPublicCrypto.sign(this.pair, statement);
    return await this.device.call(`POST /api/org${path}`, { sig, ...fields });
  }

  /** Signs and asks for what an admin or a member does in their organisation today. */
  async inOrg(call: string, statement: string, fields: Fields = {}): Promise<Reply> {
    const { day, mark } = this.caller;
    // `fields` come last and win over the usual ones, so a test can send another `day` or `by`
    // than the one signed. With the call "join" the path becomes `/api/org/<org>/join`.
    return await this.ask(`/${this.org}/${call}`, statement, { mark, by: mark, day, ...fields });
  }

  async create(name = "Acme", sector = "ngo", more: Fields = {}): Promise<Reply> {
    const { day, mark, org } = this.caller;
    const label = orgSeal.seal(this.directoryKey, org, "label", "Admin");
    const look = { id: org, name, sector, mark, label, entry: this.entry, day };
    // Doesn't go through `inOrg`, as the id belongs in the body and not in the path here. The
    // statement is made from `name` and `sector`; what `more` adds or replaces goes into the
    // request alone.
    return await this.ask("", orgStatements.createMessage(this.caller, name, sector), { ...look, ...more });
  }

  /** Looks a code up and joins with it. */
  async join(code: string): Promise<Reply> {
    const hash = orgSeal.codeHex(code);
    const found = await this.device.call(`GET /api/org/code/${hash}`);
    // The relay's refusal is handed back as it is, with `org` and `directoryKey` untouched.
    if (found.status !== 200) return found;
    // Has to be set before the key is opened, since unwrapping takes the organisation's id too.
    this.org = found.body.id;
    const { key, role } = found.body;
    // The two kinds of code wrap differently: `unwrapRestore` gives an object that holds the
    // directory key, `unwrapKey` the key itself.
    const opened =
      role === "restore"
        ? orgSeal.unwrapRestore(key, code, this.org)?.directoryKey
        : orgSeal.unwrapKey(key, code, this.org);
    if (!opened) throw new Error("the code doesn't open the directory's key");
    this.directoryKey = opened;
    return await this.joinAgain(code);
  }

  /**
   * Sends the join without a look-up, so `org` and `directoryKey` must already be those of the
   * code's organisation. `join` ends here once it has set them.
   */
  async joinAgain(code: string): Promise<Reply> {
    const hash = orgSeal.codeHex(code);
    return await this.inOrg("join", orgStatements.joinMessage(this.caller, hash), {
      hash,
      entry: this.entry,
    });
  }

  async directory(): Promise<Reply> {
    return await this.inOrg("directory", orgStatements.dirMessage(this.caller));
  }

  async offboard(member: string): Promise<Reply> {
    return await this.inOrg("offboard", orgStatements.offMessage(this.caller, member), { member });
  }

  async sign(policy: string): Promise<Reply> {
    return await this.inOrg("policy", orgStatements.policyMessage(this.caller, policy), { policy });
  }

  async answer(act: string, state: "done" | "declined" = "done"): Promise<Reply> {
    // The state is part of what is signed and is sent as well, so both come from the same
    // argument.
    const text = orgStatements.actMessage(this.org, act, state, this.caller.day);
    return await this.inOrg(`acts/${act}`, text, { state });
  }

  /** Makes a code that brings this member back. */
  async restoreCode(member: string): Promise<{ code: string; reply: Reply }> {
    // The request carries the code's hash and the directory key wrapped under it; the code itself
    // goes back to the test, with the reply, so that a refusal can be looked at.
    const code = inviteCode.newCode();
    const h = orgSeal.codeHex(code);
    const key = orgSeal.wrapRestore(this.directoryKey, randomBytes(32), code, this.org);
    const text = orgStatements.codesMessage(this.caller, [h]);
    const codes = [{ h, role: "restore", for: member, key }];
    return { code, reply: await this.inOrg("codes", text, { op: "make", codes }) };
  }

  /** Opens a portal page, and lets it in. */
  async portal(origin = "https://work.example"): Promise<PortalVisit> {
    // The page must be open first, as the key is sealed to its public key and bound to its code.
    const visit = await new PortalVisit(this.device.relay, origin).open();
    const sealed = orgSeal.sealToPage(this.directoryKey, visit.keys.pub, this.org, visit.code);
    const text = orgStatements.portalMessage(this.org, visit.code, origin, this.caller.day);
    await this.inOrg("portal", text, { code: visit.code, ...sealed });
    return visit;
  }
}

/** A portal page that does nothing but speak to a relay. */
export class PortalVisit {
  readonly keys = x25519Pair();
  /**
   * Derived from the public key, so `keys` must be set before it.
   */
  readonly code = orgSeal.portalCode(this.keys.pub);
  #device: PlainDevice;
  token = "";

  constructor(
    relay: string,
    private readonly origin: string,
  ) {
    this.#device = new PlainDevice(relay);
  }

  async open(): Promise<this> {
    const { body } = await this.call("POST /api/portal", { pub: b64u(this.keys.pub) });
    // From here on `call` sends this token in its header, by which later requests belong to the
    // opened page.
    this.token = body.token;
    return this;
  }

  async call(route: string, body?: Fields): Promise<Reply> {
    return await this.#device.call(route, body, { origin: this.origin, "x-velmura-portal": this.token });
  }

  /** Makes a code with which somebody can join. */
  async joinCode(role = "member", label = "Bea"): Promise<string> {
    const { body } = await this.call("GET /api/portal");
    // Works only after a member's `portal` has sealed the key to this page; the page's own secret
    // then opens it.
    const directoryKey = orgSeal.openOnPage(body, this.keys.secret, body.id, this.code);
    if (!directoryKey) throw new Error("nobody has let the page in");
    const code = inviteCode.newCode();
    const reply = await this.call("POST /api/portal/codes", {
      h: orgSeal.codeHex(code),
      role,
      key: orgSeal.wrapKey(directoryKey, code, body.id),
      label: orgSeal.seal(directoryKey, body.id, "label", label),
    });
    // Throws on anything but 201, so a code that is given back is one the relay has accepted.
    if (reply.status !== 201) throw new Error(`${reply.status} ${reply.body.error}`);
    return code;
  }

  /** Proposes rules, and gives them as admins are asked to sign them. */
  async propose(rules: Fields = {}): Promise<Reply> {
    // Given rules win over these: `propose({ lease_days: 7 })` sends 7 and leaves the other four
    // as they stand.
    const usual = { backup: "none", region: "any", disappear_s: 0, lease_days: 14, forward_out: true };
    return await this.call("POST /api/portal/rules", { ...usual, ...rules });
  }
}

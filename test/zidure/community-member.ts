/*
 * Plays one community member against a relay: it builds statement texts, signs them with the
 * member's own pair and hands back what the relay replies. Many calls go through `ask`, which adds
 * the mark, the day and the signature, and on to the user's `in`, which shows a token for the
 * community; founding, pictures and moderation use the user's plain `call`. The sealing keys are
 * shared state: `found` stores the first under epoch 0, `read` adds those wrapped for this box and
 * moves `epoch`, and `post`, `open` and `decide` draw on them. Whoever has just joined must
 * therefore `read` before using the community's key.
 */
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { b64u, toBase64, toHex, unb64u } from "#crypto/primitives/encoding.ts";
import { type KeyPair, sha256, x25519Pair } from "#crypto/primitives/primitives.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import {
  type CommunityCaller,
  type CommunityTerms,
  communityStatements as statements,
  wrapsDigest,
} from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import type { Fields } from "#relay/server/requests/calls.ts";
import type { Reply } from "../plain/plain-device.ts";
import type { PublicUser } from "./public-user.ts";

/**
 * Both `found` and `settings` lay their terms over these, not over what the community has now.
 * Settings that name only a title put all other terms back to these.
 */
const plainTerms: CommunityTerms = {
  title: "Gardeners",
  blurb: "",
  rules: "",
  listing: "hidden",
  join: "free",
  adult: false,
  topics: ["home"],
};

/**
 * The three named strings and the box enter the signed statement. Whatever else is given goes into
 * the request alone.
 */
type JoinFields = Fields & { box?: string; invite?: string; note?: string; plan?: string };

/** Somebody in a community who does nothing but speak to a relay. */
export class CommunityMember {
  /**
   * By epoch. `rekey` neither stores its new key here nor moves `epoch`, so its maker too needs a
   * `read` afterwards.
   */
  readonly keys = new Map<number, Uint8Array>();
  epoch = 0;
  /**
   * The mark signs and the box unwraps keys. `remark` replaces both together, so neither is
   * readonly.
   */
  #mark: KeyPair = ed25519Pair();
  #box: KeyPair = x25519Pair();

  constructor(
    readonly user: PublicUser,
    readonly community: string,
  ) {}

  get mark(): string {
    return b64u(this.#mark.pub);
  }

  get box(): string {
    return b64u(this.#box.pub);
  }

  /**
   * Put together anew at each use, so it follows the user's clock and a changed mark.
   */
  get caller(): CommunityCaller {
    return { community: this.community, mark: this.mark, day: this.user.day };
  }

  sign(text: string): string {
    return echo.sign(this.#mark, text);
  }

  /** Signs a statement for today, and sends it with the fields. */
  async ask(route: string, by: "by" | "member", statement: string, fields: Fields = {}): Promise<Reply> {
    // `signed` is spread last below, so `fields` can't replace the mark, the day or the signature.
    const signed = { [by]: this.mark, day: this.user.day, sig: this.sign(statement) };
    if (!route.startsWith("GET")) return await this.user.in(this.community, route, { ...fields, ...signed });
    // A GET carries the signed values in its query, and `fields` are left out. The encoding leaves
    // no raw space, on which `in` splits the route.
    return await this.user.in(this.community, `${route}?${new URLSearchParams(signed)}`);
  }

  /**
   * The key is kept before the relay answers, so it stays under epoch 0 even after a refusal.
   * `more` comes last and can replace any field, while the signature still covers the original
   * values.
   */
  async found(handle: string, terms: Partial<CommunityTerms> = {}, more: Fields = {}): Promise<Reply> {
    const all = { ...plainTerms, ...terms };
    const key = communitySeal.newKey();
    this.keys.set(0, key);
    // Taken out of `rest` so that the prices travel only inside `prices`, where null stands for
    // one that isn't set.
    const { month, once, year, ...rest } = all;
    return await this.user.call("POST /api/echo", {
      kind: "community",
      id: this.community,
      handle,
      ...rest,
      topics: [...all.topics],
      prices: { once: once ?? null, month: month ?? null, year: year ?? null },
      conductor_pub: this.mark,
      box: this.box,
      wrapped: b64u(communitySeal.wrap(key, this.#box.pub)),
      sig: this.sign(statements.createMessage(this.community, handle, all, this.box)),
      ...more,
    });
  }

  async settings(terms: Partial<CommunityTerms>): Promise<Reply> {
    const { month = null, once = null, year = null, ...rest } = { ...plainTerms, ...terms };
    const statement = statements.settingsMessage(this.caller, { ...plainTerms, ...terms });
    const fields = { ...rest, topics: [...rest.topics], prices: { once, month, year } };
    return await this.ask("POST /settings", "by", statement, fields);
  }

  /**
   * Fields in `more` reach the relay without being part of the signed statement. Another `box`
   * than the member's own can be given, and is signed as well.
   */
  async join({
    box = this.box,
    invite = "",
    note = "",
    plan = "",
    ...more
  }: JoinFields = {}): Promise<Reply> {
    const statement = statements.joinMessage(this.caller, box, { code: invite, note, plan });
    // Spreading an empty string adds nothing, so an empty invite or plan is absent here, though
    // the statement is built with "". The note is sent even when empty.
    const fields = { box, note, ...(invite && { invite }), ...(plan && { plan }), ...more };
    return await this.ask("POST /join", "member", statement, fields);
  }

  async invite(value: string): Promise<Reply> {
    return await this.ask("POST /invite", "by", statements.inviteMessage(this.caller, value), {
      code: value,
    });
  }

  async link(): Promise<string> {
    // Sixteen base64url characters of 6 bits each keep 96 random bits, the first 12 bytes of the
    // key.
    const value = b64u(communitySeal.newKey()).slice(0, 16);
    await this.invite(value);
    return value;
  }

  async picture(kind: "avatar" | "banner", bytes: Uint8Array): Promise<Reply> {
    const hash = toHex(sha256(bytes));
    // The kind picks the statement, `avatarMessage` or `bannerMessage`, so a signature for one
    // doesn't serve for the other. It covers the hash of the bytes and no day.
    const statement = statements[`${kind}Message`](this.community, hash);
    const body = { b64: b64u(bytes), by: this.mark, sig: this.sign(statement) };
    return await this.user.call(`POST /api/echo/${this.community}/${kind}`, body);
  }

  /** This person on another device, who goes on with the mark of now. */
  copy(): CommunityMember {
    // The copy begins with no keys and at epoch 0, so it has to `read` first. It shares the pairs
    // only as they are now: a later `remark` on one side leaves the other with the old ones.
    const copy = new CommunityMember(this.user, this.community);
    copy.#mark = this.#mark;
    copy.#box = this.#box;
    return copy;
  }

  /** Reads the community, and keeps the keys that come with it. */
  async read(): Promise<Reply> {
    const reply = await this.ask("GET /sealed", "member", statements.readMessage(this.caller));
    // A refusal brings no keys, and then nothing changes here.
    for (const { epoch, wrapped } of reply.body.keys ?? []) {
      const key = communitySeal.unwrap(unb64u(wrapped), this.#box);
      // The first key held for an epoch stays, and one that this box can't unwrap is passed over.
      if (key && !this.keys.has(epoch)) this.keys.set(epoch, key);
    }
    this.epoch = reply.body.community?.key_epoch ?? this.epoch;
    return reply;
  }

  /** The words of all posts that the keys open. */
  async words(): Promise<unknown[]> {
    // A post that doesn't open stays in the list as undefined, so places still match the relay's
    // order.
    return ((await this.read()).body.posts ?? []).map((post: Fields) => this.open(post));
  }

  open({ epoch, fc, id, sealed }: Fields): unknown {
    const key = this.keys.get(Number(epoch)) ?? new Uint8Array(32);
    // These must be the same three values that `post` sealed with: community, post id and epoch.
    const place = { community: this.community, post: String(id), epoch: Number(epoch) };
    return communitySeal.openPost(key, place, String(sealed), String(fc))?.content.t;
  }

  /** For "approve" and "admit", with the key for whoever comes in. */
  async decide(
    op: string,
    { box, mark }: Pick<CommunityMember, "box" | "mark">,
    more: Fields = {},
  ): Promise<Reply> {
    const key = this.keys.get(this.epoch);
    const admits = op === "approve" || op === "admit";
    // Only an admission carries a key, and only if this member holds the one of the present epoch.
    // It's wrapped for the newcomer's box, which can then unwrap it in `read`.
    const wrap =
      admits && key ? { epoch: this.epoch, wrapped: b64u(communitySeal.wrap(key, unb64u(box))) } : {};
    const statement = statements.decideMessage(this.caller, op, mark);
    return await this.ask("POST /decide", "by", statement, { op, member: mark, ...wrap, ...more });
  }

  async list(kind: string): Promise<Reply> {
    return await this.ask(`GET /staff/${kind}`, "by", statements.staffMessage(this.caller, kind));
  }

  /** Makes the next key for the members whom the relay lists, or for others. */
  async rekey({ isOpen = false, members }: { isOpen?: boolean; members?: Fields[] } = {}): Promise<Reply> {
    // Members that are passed in replace the relay's list, which then isn't asked for. If the
    // relay refuses the list, there are no wraps.
    const listed = members ?? (await this.list("members")).body.items ?? [];
    // Counts from the last `read`. At epoch 0 this makes epoch 1, and a second call without a
    // `read` between them makes epoch 1 again.
    const epoch = this.epoch + 1;
    const key = communitySeal.newKey();
    const wraps = listed.map(({ box, member }: Fields) => {
      return { member: String(member), wrapped: b64u(communitySeal.wrap(key, unb64u(String(box)))) };
    });
    // Through the digest one signature covers each member together with the key wrapped for them.
    const digest = wrapsDigest(
      wraps.map(({ member, wrapped }: { member: string; wrapped: string }) => [member, wrapped]),
    );
    const open = b64u(key);
    // An open community also gets the key itself, unwrapped, and has a statement of its own that
    // covers it.
    const statement = isOpen
      ? statements.keysOpenMessage(this.caller, epoch, digest, open)
      : statements.keysMessage(this.caller, epoch, digest);
    return await this.ask("POST /keys", "by", statement, { epoch, wraps, ...(isOpen && { open }) });
  }

  async post(
    words: string,
    {
      epoch = this.epoch,
      id = echo.newId(),
      media = [],
      parent = "",
      ...more
    }: Fields & {
      epoch?: number;
      id?: string;
      media?: string[];
      parent?: string;
    } = {},
  ): Promise<Reply & { reveals: Fields }> {
    const place = { community: this.community, post: id, epoch };
    const post = communitySeal.sealPost(this.keys.get(epoch) ?? new Uint8Array(32), place, { t: words });
    // Binds the sealed post to its place, its parent and its media. Fields in `more` are outside
    // the signature.
    const sig = this.sign(statements.sealedPostMessage(place, post, { parent, media }));
    const fields = { id, pn: this.mark, sig, sealed: post.sealed64, epoch, fc: b64u(post.fc), og: "tag" };
    const reply = await this.user.in(this.community, "POST /posts", {
      ...fields,
      ...(parent && { parent }),
      ...(media.length > 0 && { media }),
      ...more,
    });
    // What would open this one post goes to the caller alone and isn't in the request.
    return { ...reply, reveals: { plain: toBase64(post.plain), fk: toBase64(post.fk) } };
  }

  async upload(file: Uint8Array): Promise<Reply> {
    const form = new FormData();
    form.set("pn", this.mark);
    form.set("sig", this.sign(echo.mediaMessage(this.community, file)));
    form.set("kind", "image");
    form.set("file", new Blob([Uint8Array.from(file)]), "sealed.bin");
    // Nothing is sent to this URL. The Request only encodes the form, and its content type names
    // the boundary that its body was written with, so the two must be passed on together.
    const { headers, body } = new Request("http://relay", { method: "POST", body: form });
    const bytes = new Uint8Array(await new Response(body).arrayBuffer());
    return await this.user.in(this.community, "POST /sealed_media", bytes, {
      "content-type": headers.get("content-type"),
    });
  }

  async moderate(op: string, target: string, until = ""): Promise<Reply> {
    // The statement takes `until` even when empty, while the fields carry it only when it's set.
    const sig = this.sign(echo.modMessage(this.community, op, target, until));
    const fields = { op, target, by: this.mark, sig, ...(until && { until }) };
    return await this.user.call(`POST /api/echo/${this.community}/mod`, fields);
  }

  async pin(...pids: string[]): Promise<Reply> {
    return await this.ask("POST /pin", "by", statements.pinMessage(this.caller, pids), { pids });
  }

  async report(post: string, more: Fields = {}, headers = {}): Promise<Reply> {
    const sig = this.sign(statements.reportMessage(this.caller, post));
    // `more` can change the reason, but not who reports, the day or the signature.
    const fields = { reason: "abuse", ...more, by: this.mark, day: this.user.day, sig };
    return await this.user.in(this.community, `POST /posts/${post}/report`, fields, headers);
  }

  async leave(deletes = false): Promise<Reply> {
    const statement = statements.leaveMessage(this.caller, deletes);
    return await this.ask("POST /leave", "member", statement, { delete_posts: deletes });
  }

  /** Takes a new mark, and keeps the old one if the relay refuses. */
  async remark(): Promise<Reply> {
    const old = this.#mark;
    const oldBox = this.#box;
    // Taken before the change, so the statement and the request speak for the old mark.
    const caller = this.caller;
    const next = ed25519Pair();
    const box = x25519Pair();
    const statement = statements.remarkMessage(caller, b64u(next.pub), b64u(box.pub));
    const reply = await this.user.in(this.community, "POST /remark", {
      member: caller.mark,
      new: b64u(next.pub),
      box: b64u(box.pub),
      day: caller.day,
      sig_old: echo.sign(old, statement),
      sig_new: echo.sign(next, statement),
    });
    // Until the reply is there, the old pairs stay in use. Mark and box change together, and only
    // on a 200.
    [this.#mark, this.#box] = reply.status === 200 ? [next, box] : [old, oldBox];
    return reply;
  }

  /** With coins for a plan, or a code. */
  async renew({
    code = "",
    plan = "",
    coins = [],
  }: {
    code?: string;
    plan?: string;
    coins?: Fields[];
  }): Promise<Reply> {
    const statement = statements.renewMessage(
      this.caller,
      code ? `code:${inviteCode.inviteHex(code)}` : plan,
    );
    return await this.ask("POST /renew", "member", statement, code ? { code } : { plan, coins });
  }

  async refund(blinded: Fields[]): Promise<Reply> {
    return await this.ask("POST /refund", "member", statements.refundMessage(this.caller), { blinded });
  }

  async makeCodes(days: number, ...codes: string[]): Promise<Reply> {
    // The relay gets hashes only, so the codes stay with the caller. One digest of them all is
    // signed along with the days.
    const hashes = codes.map(inviteCode.inviteHex);
    const signed = { days, hash: inviteCode.codesDigest(hashes) };
    return await this.ask("POST /codes", "by", statements.codesMessage(this.caller, "make", signed), {
      op: "make",
      days,
      hashes,
    });
  }

  async revoke(code: string): Promise<Reply> {
    // Hashed as in `makeCodes`, so that the relay can find the code by the hash it was given then.
    const hash = inviteCode.inviteHex(code);
    const statement = statements.codesMessage(this.caller, "revoke", { hash });
    return await this.ask("POST /codes", "by", statement, { op: "revoke", hash });
  }

  async listCodes(): Promise<Reply> {
    return await this.ask("POST /codes", "by", statements.codesMessage(this.caller, "list"), { op: "list" });
  }
}

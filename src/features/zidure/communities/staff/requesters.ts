import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { MemberKeys } from "../keys/my-marks.ts";
import type { JoinRequest } from "./join-request.ts";

/** The @handle of somebody who wants to join. Without one, they have shown none that holds. */
export interface Requester {
  readonly handle?: string;
  readonly name?: string;
}

/** Finds out who asks to join, as they have sealed it for the staff. */
export class Requesters extends Family {
  #found = new Map<string, Requester>();
  /** Looked up now, or in vain since the last list of requests came. */
  #tried = new Map<string, JoinRequest>();
  /** The opened keys by what was sealed: opening takes its time, and the same requests come with each list. */
  #keys = new Map<string, string | undefined>();

  override storeClosed(): void {
    this.#found = new Map();
    this.#tried = new Map();
    this.#keys = new Map();
  }

  /** Nothing while nobody knows yet. */
  known(id: string, member: string): Requester | undefined {
    return this.#found.get(`${id}/${member}`);
  }

  /** Looks up who made a request, once. It may be called whenever the request is shown. */
  lookUp(id: string, request: JoinRequest): void {
    const name = `${id}/${request.member}`;
    if (this.#found.has(name) || this.#tried.get(name) === request) return;
    this.#tried.set(name, request);
    void this.#lookUp(id, request, name).catch((error) =>
      // Nobody answered. They are looked up again with the next list.
      this.app.zidure.communities.requests.refusal(error),
    );
  }

  /** Whether the user has blocked whoever made a request. Nobody is asked for it. */
  isBlocked(id: string, request: JoinRequest): boolean {
    const key = this.#keyOf(id, request);
    return key !== undefined && this.app.zidure.inbox.blocksKey(key);
  }

  async #lookUp(id: string, request: JoinRequest, name: string): Promise<void> {
    const found = this.#found;
    const key = this.#keyOf(id, request);
    const profile = key ? await this.app.zidure.access.keysApi.voiceOfKey(key) : undefined;
    const isTheirs = profile && profile.handle !== "" && profile.conductor === key;
    found.set(name, isTheirs ? { handle: profile.handle, name: profile.title.trim() || profile.handle } : {});
    this.app.changed();
  }

  /** The key of their @handle, which has signed that the mark is theirs. */
  #keyOf(id: string, request: JoinRequest): string | undefined {
    const { marks, memberships } = this.app.zidure.communities;
    const keys = marks.keysOf(id, memberships.mine.get(id)?.r);
    if (!keys) return undefined;
    // Each request is sealed anew.
    const name = `${id}/${request.member}/${request.who[0]}`;
    if (!this.#keys.has(name)) this.#keys.set(name, keyIn(id, request, keys));
    return this.#keys.get(name);
  }
}

function keyIn(id: string, { member, who }: JoinRequest, { box }: MemberKeys): string | undefined {
  for (const sealed of who) {
    const opened = orNone(() => communitySeal.openWho(unb64u(sealed), box));
    if (!opened) continue;
    const key = asText(opened.p) ?? "";
    const sig = asText(opened.s) ?? "";
    return EchoPublicCrypto.signedBy(key, sig, communityStatements.whoMessage(id, member)) ? key : undefined;
  }
  return undefined;
}

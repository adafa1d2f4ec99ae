import { day, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText, asTexts } from "#core/json.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { randomBelow } from "#crypto/primitives/primitives.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { pathOf } from "#net/address.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo, type PaidPlan } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import type { Answer } from "../../service/asked.ts";
import { EchoApiError } from "../../service/echo-api-error.ts";
import { errText } from "../../service/error-texts.ts";
import { notAvailable } from "../../service/refusal-texts.ts";
import type { SentCoin } from "../../wallet/wallet.ts";
import { codeOf } from "../keys/member-requests.ts";
import type { MemberKeys } from "../keys/my-marks.ts";

export interface JoinOptions {
  /** What the user tells the staff. */
  readonly note?: string;
  /** A code, or the value of a link. */
  readonly invite?: string;
  /** How long the code lets somebody in; 0 for no end. Where it is set, `invite` is a code. */
  readonly codeDays?: number | undefined;
  readonly plan?: PaidPlan | undefined;
}
const mostStaff = 16;
const betweenMarks = 10 * minute;

/** The user's way into communities and out of them. Operations give what went wrong, if anything did. */
export class Joining extends Family {
  /** Has marks of former words replaced, one at a time. The timer goes on over locks, since an account may never be open for so long. */
  override load(): void {
    this.app.clock.every(betweenMarks, () => this.app.aside("community_mark_fail", this.#leaveFormerMark()));
  }

  /** Whether the staff learn the user's @handle by it. Nobody reviews who pays or has a code, so there they needn't. */
  givesName(info: CommunityInfo, options: JoinOptions = {}): boolean {
    const { keys, profile } = this.app.zidure;
    const isRequest = !CommunityInfo.isPaid(info) && daysOfCode(info, options) === undefined;
    return isRequest && keys.voice !== undefined && profile.myVoice !== undefined;
  }

  async join(info: CommunityInfo, options: JoinOptions = {}): Promise<string | undefined> {
    const { marks, memberships, payments, reading, requests, standings } = this.app.zidure.communities;
    const { wallet } = this.app.zidure;
    const { plan } = options;
    const note = (options.note ?? "").trim();
    const invite = (options.invite ?? "").trim();
    const codeDays = daysOfCode(info, options);
    const byCode = codeDays !== undefined;
    const pays = CommunityInfo.isPaid(info) && !byCode;
    const price = pays && plan ? info.prices[plan] : undefined;
    if (pays && !price) return "Choose how you pay.";
    if (marks.isElsewhere(info.id)) return notAvailable;
    // Already now: until the mark is sent, the service may take its time, and the user follow a profile with this id.
    marks.noteShown(info.id);
    const known = memberships.mine.get(info.id);
    // Whoever comes in again begins with the first mark, or a device with the words alone wouldn't find them there.
    if (known?.state === "removed") standings.settle(known, 0);
    const r = known?.r ?? 0;
    return requests.attempt(marks.keysOf(info.id, r), async (keys) => {
      const code = byCode ? inviteCode.codeOf(invite) : invite;
      const who = this.givesName(info, options) ? await this.#whoBoxes(info.id, keys) : [];
      const member = memberships.mine.get(info.id) ?? Membership.of(info, { r });
      const paid = pays ? { plan } : {};
      const before = memberships.mine.get(info.id)?.state;
      const ask = (coins?: readonly SentCoin[]) =>
        reading.changeStanding(member, async () => {
          await this.#remember(member);
          return await requests.post({
            community: info.id,
            to: "join",
            keys,
            as: "member",
            proved: true,
            text: (caller) => communityStatements.joinMessage(caller, keys.box64, { ...paid, code, note }),
            body: {
              box: keys.box64,
              note,
              ...(who.length > 0 && { who }),
              ...paid,
              ...(code && { invite: code }),
              ...(coins && { coins }),
            },
          });
        });
      try {
        const sent = price ? await payments.payWith(price, ask) : { answer: await ask() };
        if ("refusal" in sent) return sent.refusal;
        const { answer } = sent;
        const state = asText(answer.state) ?? "requested";
        change(member, { info, state, ...(pays && { plan, paid: price }) });
        if (byCode && state === "paid")
          change(member, {
            plan: "code",
            until: codeDays > 0 ? this.app.clock.now() + codeDays * day : undefined,
          });
      } catch (error) {
        if (!(await this.#isInAnyway(member, error, { asksOnly: !pays && !byCode }))) {
          if (codeOf(error) !== undefined && member.state === "paying") this.#standsAsBefore(member, before);
          throw error;
        }
        // The wallet finds out which coins are gone.
        if (price) this.app.aside("velm_deposit_fail", wallet.depositLoose());
      }
      memberships.add(member);
      this.app.log("echo", "v4_community_join", { paid: pays, code: byCode });
      // Somebody whose time was over reads again at once.
      if (Membership.isActive(member)) await reading.refreshCommunity(info.id, { anew: true });
      return undefined;
    });
  }

  /**
   * Whether the user is in already and this device didn't know, as after a start with the words alone. Then it knows, and they
   * needn't ask or pay.
   */
  async comeBack(
    info: CommunityInfo,
  ): Promise<{ readonly isIn: boolean; readonly error?: string | undefined }> {
    const { marks, memberships, reading, requests } = this.app.zidure.communities;
    const member = memberships.mine.get(info.id) ?? Membership.of(info);
    const error = await requests.attempt(marks.keysOf(info.id), async () => {
      try {
        await reading.readStanding(member);
      } catch (error) {
        if (codeOf(error) === "not_member") return undefined;
        throw error;
      }
      memberships.add(member);
      // Whoever is on the community's staff has duties there, so their standing is read at once.
      this.app.aside("community_read_fail", reading.refreshStanding(info.id, { anew: true }));
      return undefined;
    });
    return { isIn: Membership.reads(member) || member.state === "paid", error };
  }

  /** Takes back the wish to join, while nobody has answered. */
  async withdrawRequest(id: string): Promise<string | undefined> {
    const { memberships, reading } = this.app.zidure.communities;
    const stateNow = () => memberships.mine.get(id)?.state;
    if (stateNow() !== "requested") return undefined;
    const gone = "The Conductor has already answered your request.";
    const unread = await reading.refreshCommunity(id, { anew: true });
    // Whoever was let in meanwhile would leave by it.
    if (!unread && stateNow() !== "requested") return gone;
    const refusal = unread ?? (await this.#tellLeaving(id, { gone }));
    // The service may not know of it any more.
    if (refusal && stateNow() !== "removed") return refusal;
    this.app.log("echo", "v4_community_request_withdrawn");
    memberships.remove(id);
    return undefined;
  }

  async leave(id: string, { deletePosts = false } = {}): Promise<string | undefined> {
    const { memberships } = this.app.zidure.communities;
    const membership = memberships.mine.get(id);
    if (!membership) return undefined;
    const refusal = Membership.isActive(membership) && (await this.#tellLeaving(id, { deletePosts }));
    // The answer may be that they aren't a member any more.
    if (refusal && Membership.isActive(membership)) return refusal;
    this.app.log("echo", "v4_community_left", { del: deletePosts });
    memberships.remove(id);
    return undefined;
  }

  /**
   * From now on the user is somebody else there: nobody can link the new mark to the old one. `isDue` is asked once it is known which
   * mark they have.
   */
  async resetMark(id: string, isDue = () => true): Promise<string | undefined> {
    const { marks, memberships, reading, requests, standings } = this.app.zidure.communities;
    return requests.as("member", id, async (_, membership) => {
      // Another device may have taken the next mark already, which is no new one then.
      const refusal = await reading.refreshStanding(id, { anew: true });
      if (refusal || !isDue()) return refusal;
      const r = membership.r + 1;
      const keys = marks.keysOf(id, membership.r);
      const next = marks.keysOf(id, r);
      if (!keys || !next) return errText("offline");
      const caller = requests.callerOf(id, keys);
      const text = communityStatements.remarkMessage(caller, next.mark64, next.box64);
      await reading.changeStanding(membership, () =>
        requests.send(id, "remark", {
          member: keys.mark64,
          new: next.mark64,
          box: next.box64,
          day: caller.day,
          sig_old: EchoPublicCrypto.sign(keys.mark, text),
          sig_new: EchoPublicCrypto.sign(next.mark, text),
        }),
      );
      standings.settle(membership, r);
      this.app.log("echo", "v4_community_remark");
      memberships.keep();
      return undefined;
    });
  }

  /** Which community a code or the value of a link leads to. With neither, there is no such invite. */
  async byInvite(value: string): Promise<{ readonly info?: CommunityInfo; readonly error?: string }> {
    const invite = inviteCode.codeOf(value);
    if (!invite) return {};
    try {
      const answer = await this.app.zidure.access.echoApi.v4Get(pathOf`/api/echo/invite/${invite}`);
      const info = CommunityInfo.fromJson(answer);
      const { marks, memberships, reading } = this.app.zidure.communities;
      if (marks.isElsewhere(info.id)) return {};
      const mine = memberships.mine.get(info.id);
      // Nothing else tells a former member how an Exclusive community is now, and what it costs.
      if (mine && !Membership.isActive(mine)) {
        reading.describe(mine, { ...info, codeDays: undefined });
        memberships.keep();
      }
      return { info };
    } catch (error) {
      const isUnknown = error instanceof EchoApiError && error.status === 404;
      return isUnknown ? {} : { error: this.app.zidure.communities.requests.refusal(error) };
    }
  }

  /** On the disk before anybody is asked: whoever is cut off then may have paid or used a code, and has to find that again. */
  async #remember(member: Membership): Promise<void> {
    // Whoever reads there again after their time was over stays a member meanwhile.
    if (!Membership.isActive(member)) change(member, { state: "paying" });
    this.app.zidure.communities.memberships.add(member);
    await this.app.zidure.v4Document.stored();
  }

  /** The service has refused: the user stands where they stood `before`. */
  #standsAsBefore(member: Membership, before: string | undefined): void {
    const { memberships } = this.app.zidure.communities;
    // After an earlier try without an answer, only the keys tell that they were a member once.
    const state = before !== "paying" ? before : member.keys.size > 0 ? "removed" : undefined;
    if (state === undefined) memberships.remove(member.id);
    else {
      change(member, { state });
      memberships.keep();
    }
  }

  /**
   * Whether the service has let the user in although it seems to have failed: an answer was lost, now or with an earlier try.
   * Then the membership says what the service knows.
   */
  async #isInAnyway(
    membership: Membership,
    error: unknown,
    { asksOnly }: { asksOnly: boolean },
  ): Promise<boolean> {
    const code = codeOf(error);
    if (code !== undefined && code !== "duplicate" && code !== "refund_first") return false;
    try {
      await this.app.zidure.communities.reading.readStanding(membership);
      // What it knows may also be older: a request that was declined, or time that is over.
      const { state } = membership;
      return Membership.reads(membership) || state === "paid" || (asksOnly && state === "requested");
    } catch {
      return false;
    }
  }

  /** Who the user is, sealed for each of the staff. When that fails, they are asked by a mark alone. */
  async #whoBoxes(community: string, { mark64 }: MemberKeys): Promise<string[]> {
    const { access, keys, tokens } = this.app.zidure;
    const { voice } = keys;
    if (!voice) return [];
    try {
      const path = pathOf`/api/echo/${community}/staff_boxes`;
      const { boxes } = await tokens.withAttune<Answer>(community, (attune) =>
        access.echoApi.v4Get(path, { attune }),
      );
      const sig = EchoPublicCrypto.sign(voice.pair, communityStatements.whoMessage(community, mark64));
      return asTexts(boxes)
        .slice(0, mostStaff)
        .map((box) => b64u(communitySeal.sealWho({ p: voice.pub, s: sig }, unb64u(box))));
    } catch {
      return [];
    }
  }

  /**
   * Takes a new mark where the user is still known by words that the account has left. One at a time, since marks that change together
   * show that they are one person's.
   */
  async #leaveFormerMark(): Promise<void> {
    const { marks, memberships } = this.app.zidure.communities;
    const { connection, formerKeys, zidure } = this.app;
    if (formerKeys.all.length === 0 || !connection.channelJoined || zidure.access.publicGate) return;
    const known = [...memberships.mine.values()].filter(
      (one) => Membership.isActive(one) && !Membership.isConductor(one) && marks.isOfFormerWords(one),
    );
    const one = known.length > 0 && known[randomBelow(known.length)];
    if (one) await this.resetMark(one.id, () => marks.isOfFormerWords(one));
  }

  #tellLeaving(
    community: string,
    { deletePosts = false, ...acting }: { deletePosts?: boolean; gone?: string },
  ): Promise<string | undefined> {
    const { requests } = this.app.zidure.communities;
    const leave = async (keys: MemberKeys) => {
      await requests.post({
        community,
        to: "leave",
        keys,
        as: "member",
        body: { delete_posts: deletePosts },
        text: (caller) => communityStatements.leaveMessage(caller, deletePosts),
      });
      return undefined;
    };
    return requests.as("anybody", community, leave, acting);
  }
}

/** How long the user gets in without paying or asking. Nothing for whoever has no code. */
function daysOfCode(
  info: CommunityInfo,
  { codeDays = info.codeDays, invite = "" }: JoinOptions,
): number | undefined {
  return invite.trim() === "" ? undefined : codeDays;
}

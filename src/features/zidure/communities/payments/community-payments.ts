import { day, hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import type { PaidPlan } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { EchoApiError } from "../../service/echo-api-error.ts";
import { errText } from "../../service/error-texts.ts";
import { noAnswer } from "../../service/refusal-texts.ts";
import { signedCoins } from "../../wallet/new-coins.ts";
import type { SentCoin } from "../../wallet/wallet.ts";
import { codeOf } from "../keys/member-requests.ts";
import type { Refund } from "./refunds.ts";

/** How long before its end a paid time is renewed by itself. */
const renewedBefore = 3 * day;
const shortestCode = 8;
/** Whoever renews again within this time after a try without an answer means the same. */
const sameTry = hour;
/** Refusals by which the service says that it has given nothing back. */
const neverRefunded = ["not_refundable", "bad_amount", "bad_request"];

/** What the user pays communities, and gets back. Operations give what went wrong, if anything did. */
export class CommunityPayments extends Family {
  /** What is stored may be read after the relay has let this device in, or before. */
  override storeOpened(): void {
    if (this.app.connection.channelJoined) this.#collectDue();
  }

  override joined(): void {
    this.#collectDue();
  }

  /** Sends coins worth this much along with a request, and fails as that does. Without the coins, it gives why. */
  async payWith<Result>(
    amount: number,
    send: (coins: readonly SentCoin[]) => Promise<Result>,
  ): Promise<{ readonly answer: Result } | { readonly refusal: string }> {
    let sent: { readonly answer: Result } | undefined;
    let failure: unknown;
    const refusal = await this.app.zidure.wallet.coinsFor(amount, async (coins) => {
      try {
        sent = { answer: await send(coins) };
      } catch (error) {
        failure = error;
        throw error;
      }
    });
    if (failure !== undefined) throw failure;
    return sent ?? { refusal: refusal ?? noAnswer };
  }

  /** Pays for more time; with `due`, only if the present one still ends then, or another device has paid already. */
  async renew(id: string, plan: PaidPlan, due?: number): Promise<string | undefined> {
    const { requests } = this.app.zidure.communities;
    return requests.as("anybody", id, async (keys, membership) => {
      const price = membership.info.prices[plan];
      if (!price) return "This plan is not offered.";
      return this.#prolong(membership, { by: plan, due }, async (basis) => {
        const pay = (coins: readonly SentCoin[]) =>
          requests.post({
            community: id,
            to: "renew",
            keys,
            as: "member",
            body: { plan, coins, ...basis },
            text: (caller) => communityStatements.renewMessage(caller, plan),
          });
        const paid = await this.payWith(price, pay);
        return "refusal" in paid ? paid.refusal : undefined;
      });
    });
  }

  /** Renews what ends soon and the balance is enough for. What was paid for once has no end. */
  async renewDue(): Promise<void> {
    const { communities, wallet } = this.app.zidure;
    for (const membership of [...communities.memberships.mine.values()]) {
      if (!this.#isDue(membership)) continue;
      // An earlier answer may have got lost, and another device have paid.
      const refusal = await communities.reading.refreshStanding(membership.id, { anew: true });
      const { plan } = membership;
      if (refusal || !this.#isDue(membership) || (plan !== "month" && plan !== "year")) continue;
      const price = membership.info.prices[plan] ?? 0;
      // Whoever asks for more than last time has to wait until the user agrees.
      const isUsual = price > 0 && price <= (membership.paid ?? price);
      if (!isUsual || wallet.balance < price) continue;
      await this.renew(membership.id, plan, membership.until);
    }
  }

  /** Adds the days of a code to the user's own time. */
  async renewWithCode(id: string, typed: string): Promise<string | undefined> {
    const { requests } = this.app.zidure.communities;
    const code = inviteCode.codeOf(typed);
    if (code.length < shortestCode) return errText("no_code");
    const by = `code:${inviteCode.inviteHex(code)}`;
    return requests.as("anybody", id, (keys, membership) =>
      this.#prolong(membership, { by }, async (basis) => {
        await requests.post({
          community: id,
          to: "renew",
          keys,
          as: "member",
          body: { code, ...basis },
          text: (caller) => communityStatements.renewMessage(caller, by),
        });
        return undefined;
      }),
    );
  }

  /**
   * Has more time given for a plan or a code. Where an earlier try got no answer, this one builds on the same end, and the
   * service refuses it if that try has moved the end already. So nobody pays twice who is told to try again, or is cut off.
   */
  async #prolong(
    membership: Membership,
    { by, due }: { readonly by: string; readonly due?: number | undefined },
    ask: (basis: { readonly until?: number }) => Promise<string | undefined>,
  ): Promise<string | undefined> {
    const { reading } = this.app.zidure.communities;
    const { id } = membership;
    const name = `${id} ${by}`;
    const now = this.app.clock.now();
    for (const [tried, { at }] of this.#unanswered) if (now - at >= sameTry) this.#unanswered.delete(tried);
    const unclear = await this.#settleOthers(membership, name);
    if (unclear) return unclear;
    const tried = this.#unanswered.get(name);
    const isAgain = tried !== undefined;
    const basis = due ?? tried?.until;
    const until = basis ?? membership.until;
    if (until !== undefined) {
      this.#unanswered.set(name, { until, at: now });
      await this.app.zidure.v4Document.stored();
    }
    let refusal: string | undefined;
    try {
      refusal = await ask(basis === undefined ? {} : { until: basis });
    } catch (error) {
      const code = codeOf(error);
      // A code without an end has left nothing to add to.
      const isDone = code === "outdated" || (code === "no_need" && isAgain);
      if (code !== undefined && !isDone) {
        if (!isAgain) this.#answered(name);
        throw error;
      }
      // Without an answer, the new end tells whether there is more time.
      const unread = await reading.refreshCommunity(id, { anew: true });
      if (!isDone && (unread !== undefined || membership.until === until)) throw error;
      this.#answered(name);
      this.app.aside("velm_deposit_fail", this.app.zidure.wallet.depositLoose());
      return undefined;
    }
    if (!refusal || !isAgain) this.#answered(name);
    if (refusal) return refusal;
    await reading.refreshCommunity(id, { anew: true });
    return undefined;
  }

  /** Before the end moves: another try that never arrived is a new one when it comes again. */
  async #settleOthers(membership: Membership, name: string): Promise<string | undefined> {
    const { id } = membership;
    const others = [...this.#unanswered].filter(([other]) => other !== name && other.startsWith(`${id} `));
    if (others.length === 0) return undefined;
    const refusal = await this.app.zidure.communities.reading.refreshStanding(id, { anew: true });
    if (refusal) return refusal;
    for (const [other, { until }] of others) if (until === membership.until) this.#answered(other);
    return undefined;
  }

  #answered(name: string): void {
    this.#unanswered.delete(name);
    this.app.zidure.v4Document.save();
  }

  /** Takes back what the user has paid to a community that doesn't let them in. */
  async refund(id: string): Promise<string | undefined> {
    return this.app.zidure.communities.requests.as("anybody", id, async (_, membership) => {
      const amount = membership.paid ?? membership.info.prices[membership.plan as PaidPlan] ?? 0;
      const refund = this.#refundOf(id);
      if (!refund && amount <= 0) return "Nothing to take back.";
      await this.#collect(refund ?? (await this.#begin(membership, amount)));
      return undefined;
    });
  }

  /** On the disk before anybody is asked: the answer is worth nothing without it. */
  async #begin({ id, r }: Membership, amount: number): Promise<Refund> {
    const coins = await this.app.zidure.wallet.newCoins(amount);
    // Another page may have begun meanwhile, and the service gives the coins of one request only.
    const begun = this.#refundOf(id);
    const refund = begun ?? { community: id, r, request: { wallet: "", coins } };
    if (!begun) this.#refunds.value = [...this.#refunds.value, refund];
    try {
      await this.app.zidure.v4Document.stored();
    } catch (error) {
      this.#drop(refund);
      throw error;
    }
    return refund;
  }

  async #collect(refund: Refund): Promise<void> {
    const { marks, requests } = this.app.zidure.communities;
    const { community, r, request } = refund;
    const keys = marks.keysOf(community, r);
    if (!keys) return;
    try {
      const blinded = request.coins.map(({ b, d }) => ({ d, b }));
      const { items } = await requests.post({
        community,
        to: "refund",
        keys,
        as: "member",
        body: { blinded },
        text: communityStatements.refundMessage,
      });
      const { coins, rest } = signedCoins(request, Array.isArray(items) ? items.map(asText) : []);
      await this.app.zidure.wallet.receive(coins);
      if (rest) throw new EchoApiError("sign_failed", 500);
    } catch (error) {
      if (neverRefunded.includes(codeOf(error) ?? "")) this.#drop(refund);
      throw error;
    }
    this.#drop(refund);
    // The answer may come late, when the user has joined again.
    await this.#learnStanding(community);
  }

  /** Finds out what became of payments, refunds and new communities whose answers got lost. */
  #collectDue(): void {
    for (const refund of this.#refunds.value)
      this.app.aside("community_refund_fail", this.#collectAgain(refund));
    for (const { id, state } of this.app.zidure.communities.memberships.mine.values())
      if (state === "paying" || state === "founding")
        this.app.aside("community_payment_fail", this.#learnStanding(id));
  }

  /** Forgets a community that doesn't know the user. Whoever was a member before keeps the keys to what they could read. */
  async #learnStanding(id: string): Promise<void> {
    const { memberships, reading } = this.app.zidure.communities;
    const wasFounding = memberships.mine.get(id)?.state === "founding";
    await reading.refreshCommunity(id, { anew: true });
    const present = memberships.mine.get(id);
    if (present?.state === "removed" && (wasFounding || present.keys.size === 0)) memberships.remove(id);
  }

  async #collectAgain(refund: Refund): Promise<void> {
    try {
      await this.#collect(refund);
    } catch (error) {
      this.app.log("echo", "v4_refund_due", { why: codeOf(error) ?? "no answer" });
      this.app.zidure.communities.requests.refusal(error);
    }
  }

  #refundOf(id: string): Refund | undefined {
    return this.#refunds.value.find(({ community }) => community === id);
  }

  #drop({ community }: Refund): void {
    this.#refunds.value = this.#refunds.value.filter((one) => one.community !== community);
    this.app.zidure.v4Document.save();
  }

  #isDue(membership: Membership): boolean {
    const { plan, until } = membership;
    const isPaid = Membership.isActive(membership) && (plan === "month" || plan === "year");
    // By a clock that is a month ahead, it would pay for one month after the other.
    return isPaid && until !== undefined && until - this.app.connection.toldByRelay <= renewedBefore;
  }

  get #refunds() {
    return this.app.zidure.holdings.refunds;
  }

  get #unanswered() {
    return this.app.zidure.holdings.renewals.value;
  }
}

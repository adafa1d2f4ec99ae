import { asObjects, asText, readInteger } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { fromHex } from "#crypto/primitives/encoding.ts";
import { previewCrypto } from "#crypto/sessions/preview-crypto.ts";
import { ask, type RequestClient } from "#net/exchange.ts";
import type { Platform } from "#platform/platform.ts";
import type { Json } from "#records/message.ts";
import type { SecureStore } from "#storage/secure-store.ts";
import type { Lang } from "#ui/language/lang.ts";
import { bodyOf, type ChatNotice, lineOf, withLine } from "./chat-notice.ts";
import { type NativeCards, readNativeCards } from "./native-cards.ts";
import type { PushService } from "./push-service.ts";
import { messagePayload } from "./responses.ts";

const patience = 8000;
/** The relay shows a few dozen messages at a time. More pages than this wait for the next look. */
const mostPages = 50;

interface Parts {
  readonly platform: Pick<Platform, "clock" | "log">;
  readonly http: RequestClient;
  readonly lang: Lang;
  readonly push: PushService;
  readonly secureStore: Pick<SecureStore, "nativeCards" | "nativeCredits">;
  readonly slot: string;
  readonly relayUrl: string;
  /** Judges a text that the user may want covered. */
  readonly mayHurt: (text: string) => boolean;
}

/**
 * Tells without a window who has written, and what. The account stays closed: a friend's device puts the beginning of a text beside
 * its message, sealed with a key that also shows whose it is. A relay can hold previews back, but not make one up.
 */
export class Previews {
  readonly #turns = new Serial();
  /** By account, since this began. */
  readonly #notices = new Map<string, ChatNotice>();
  /** Up to here, everything was told. */
  #after = 0;
  /** What was told since then, by account, and "" for all that can't be told apart: the last message. */
  readonly #told = new Map<string, number>();

  constructor(private readonly parts: Parts) {}

  /**
   * `tellOfOthers` says that something waits of which no more can be told. Gives whether all was told, and nothing where no names may
   * be shown. The next call tells of the rest.
   */
  tell(end: AbortSignal, tellOfOthers: () => Promise<boolean>): Promise<boolean | undefined> {
    return this.#turns.run(async () => {
      const { platform, secureStore } = this.parts;
      const cards = readNativeCards(await secureStore.nativeCards.read());
      const news = cards && (await this.#look(cards));
      if (!news) return undefined;
      const { after, count, isCut, others, writers } = news;
      let isTold = true;
      for (const [account, { last, notice }] of writers) {
        if (await this.#show(account, notice, cards, end)) {
          this.#notices.set(account, notice);
          this.#told.set(account, last);
        } else isTold = false;
      }
      if (others.count > 0) {
        if (await tellOfOthers()) this.#told.set("", others.last);
        else isTold = false;
      }
      if (writers.size > 0) await this.#credit();
      if (!isTold) return false;
      this.#after = after;
      platform.log("notif", "previews", { n: count, told: count - others.count });
      return !isCut;
    });
  }

  /** What waits and wasn't told of. Nothing when the relay doesn't show it to this device. `others` are those that fit nobody's key. */
  async #look(cards: NativeCards) {
    const writers = new Map<string, { last: number; notice: ChatNotice }>();
    const others = { count: 0, last: 0 };
    let after = this.#after;
    let count = 0;
    let isCut = true;
    for (let pages = 0; isCut && pages < mostPages; pages++) {
      const page = await this.#waiting(cards, after);
      if (page === "refused") return undefined;
      // The relay is asked again for the rest.
      if (page === "not reached") break;
      for (const message of page.messages) {
        const last = numberOf(message);
        const { account = "", text } = opened(message, cards);
        if (last <= (this.#told.get(account) ?? 0)) continue;
        if (!account) Object.assign(others, { count: others.count + 1, last });
        const card = cards.peers[account];
        if (!account || !card || card.m) continue;
        const isHidden = card.q || (cards.blur && this.parts.mayHurt(text ?? ""));
        const line = { wireId: undefined, text: lineOf(this.parts.lang, isHidden ? undefined : text, false) };
        const before = writers.get(account)?.notice ?? this.#notices.get(account);
        writers.set(account, { last, notice: withLine(before, line, undefined) });
      }
      after = Math.max(after, ...page.messages.map(numberOf));
      count += page.messages.length;
      isCut = page.more && page.messages.length > 0;
    }
    return { after, count, isCut, others, writers };
  }

  async #waiting({ peek }: NativeCards, last: number) {
    const { http, platform, relayUrl } = this.parts;
    const body = new TextEncoder().encode(JSON.stringify({ token: peek, after: String(last) }));
    const headers = { "content-type": "application/json; charset=utf-8" };
    const request = { method: "POST", url: `${relayUrl}/api/peek`, headers, body };
    const reply = await ask(http, platform.clock, request, patience).catch(() => undefined);
    if (!reply || reply.status === 429 || reply.status >= 500) return "not reached";
    if (reply.status !== 200) return "refused";
    // A relay that shows them twice isn't to sound twice.
    const messages = asObjects(reply.json?.messages).filter((message) => numberOf(message) > last);
    return { messages, more: reply.json?.more === true };
  }

  #show(account: string, notice: ChatNotice, { peers }: NativeCards, end: AbortSignal): Promise<boolean> {
    const { lang, push, slot } = this.parts;
    const id = messagePayload(account);
    const title = peers[account]?.n ?? "";
    // The notice has no buttons: whatever they do needs the account.
    const card = { id, slot, payload: id, title, body: bodyOf(notice, lang) };
    return push.showResilient("message", card, () => !end.aborted);
  }

  /** So that the window doesn't sound for them again. An earlier run of the host has counted the same messages, which still wait. */
  #credit(): Promise<void> {
    const counts = Array.from(this.#notices, ([account, { count }]) => [account, count] as const);
    return this.parts.secureStore.nativeCredits.keep(new Map(counts));
  }
}

/** The relay counts what it takes. */
function numberOf({ id }: Json): number {
  return readInteger(asText(id)) ?? 0;
}

/** Whose key fits. Only that person has it. */
function opened({ pv, seal }: Json, { peers }: NativeCards): { account?: string; text?: string } {
  const box = asText(pv);
  const digest = asText(seal);
  if (!box || !digest || !/^[0-9a-f]{64}$/.test(digest)) return {};
  for (const [account, { k = "" }] of Object.entries(peers)) {
    for (const key of k.split(" ")) {
      const text = previewCrypto.openBound(box, key, fromHex(digest));
      if (text) return { account, text };
    }
  }
  return {};
}

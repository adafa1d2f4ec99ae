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
  /** The last message that was looked at. */
  #after = 0;

  constructor(private readonly parts: Parts) {}

  /** Gives whether something new waits of which nothing can be told, and nothing when that can't be seen. */
  tell(end: AbortSignal): Promise<boolean | undefined> {
    return this.#turns.run(async () => {
      const { log } = this.parts.platform;
      const cards = readNativeCards(await this.parts.secureStore.nativeCards.read());
      const messages = cards && (await this.#waiting(cards).catch(() => undefined));
      if (!messages || end.aborted) return undefined;
      const found = messages.map((message) => ({ message, ...opened(message, cards) }));
      this.#after = Math.max(this.#after, ...messages.map(numberOf));
      const writers = new Set<string>();
      for (const { account, text } of found) {
        const card = account === undefined ? undefined : cards.peers[account];
        if (account === undefined || !card || card.m) continue;
        const isHidden = card.q || (cards.blur && this.parts.mayHurt(text ?? ""));
        const line = { wireId: undefined, text: lineOf(this.parts.lang, isHidden ? undefined : text, false) };
        this.#notices.set(account, withLine(this.#notices.get(account), line, undefined));
        writers.add(account);
      }
      for (const account of writers) await this.#show(account, cards, end);
      if (writers.size > 0) await this.#credit();
      log("notif", "previews", { n: messages.length, told: found.filter(({ account }) => account).length });
      return found.some(({ account }) => account === undefined);
    });
  }

  async #waiting({ peek }: NativeCards): Promise<Json[] | undefined> {
    const { http, platform, relayUrl } = this.parts;
    const body = new TextEncoder().encode(JSON.stringify({ token: peek, after: String(this.#after) }));
    const headers = { "content-type": "application/json; charset=utf-8" };
    const request = { method: "POST", url: `${relayUrl}/api/peek`, headers, body };
    const { json, status } = await ask(http, platform.clock, request, patience);
    if (status !== 200) return undefined;
    // A relay that shows them twice isn't to sound twice.
    return asObjects(json?.messages).filter((message) => numberOf(message) > this.#after);
  }

  async #show(account: string, { peers }: NativeCards, end: AbortSignal): Promise<void> {
    const { lang, push, slot } = this.parts;
    const notice = this.#notices.get(account);
    const id = messagePayload(account);
    const title = peers[account]?.n ?? "";
    // It has no buttons: whatever they do needs the account.
    const card = notice && { id, slot, payload: id, title, body: bodyOf(notice, lang) };
    if (card) await push.showResilient("message", card, () => !end.aborted);
  }

  /** So that the window doesn't sound for them again. An earlier run of the host has counted the same messages, which still wait. */
  #credit(): Promise<void> {
    const counts = Array.from(this.#notices, ([account, { count }]) => [account, count] as const);
    return this.parts.secureStore.nativeCredits.save(new Map(counts));
  }
}

/** The relay counts what it takes. */
function numberOf({ id }: Json): number {
  return readInteger(asText(id)) ?? 0;
}

/** Whose key fits. Only that person has it. */
function opened({ pv, seal }: Json, { peers }: NativeCards): { account?: string; text?: string } {
  const [box, digest] = [asText(pv), asText(seal)];
  if (!box || !digest || !/^[0-9a-f]{64}$/.test(digest)) return {};
  for (const [account, { k }] of Object.entries(peers)) {
    const text = k && previewCrypto.openBound(box, k, fromHex(digest));
    if (text !== undefined && text !== "") return { account, text };
  }
  return {};
}

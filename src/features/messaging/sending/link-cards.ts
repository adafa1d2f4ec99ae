import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { type LinkPreview, linkPreviewToJson } from "#records/cards/link-preview.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import type { TextOptions } from "./outgoing.ts";

/** How long a text waits for its card, and how long after that the card may still follow. */
const usualPatience = 2500;
const longestWait = 30_000;

/** Shows with a text what is behind its first link. Only whoever writes the text looks there. */
export class LinkCards extends Family {
  readonly #known = new RecentMap<LinkPreview>(32);
  readonly #building = new Map<string, Promise<LinkPreview | undefined>>();
  /** Texts that wait for their cards, each with what ends that. */
  readonly #waiting = new Map<Promise<void>, () => void>();

  /** Settles once the text is on the disk. It leaves with its card, or after `patience` without. */
  async sendMessageWithCard(
    conversation: Conversation,
    text: string,
    options?: Omit<TextOptions, "complete" | "linkPreview" | "viewOnce">,
    patience = usualPatience,
  ): Promise<boolean> {
    return this.app.outgoing.sendMessage(conversation, text, {
      ...options,
      complete: (message) => this.#complete(conversation, message, patience),
    });
  }

  /** The lock or the end is near: texts leave without their cards, as after their time. Done once they can. */
  async stopWaiting(): Promise<void> {
    const waiting = [...this.#waiting];
    for (const [, stop] of waiting) stop();
    await Promise.allSettled(waiting.map(([text]) => text));
  }

  /** The first link of the text, where it may be looked behind. */
  linkOf(text: string): string | undefined {
    const { program, quiet, settings } = this.app;
    return settings.linkPreviews && !quiet.decoyActive ? program.links.firstUrl(text) : undefined;
  }

  /** What is behind the first link of the text. */
  async cardFor(text: string): Promise<LinkPreview | undefined> {
    const link = this.linkOf(text);
    return link ? this.buildLinkCard(link) : undefined;
  }

  /** All who ask for one link at a time share one look at its page. */
  async buildLinkCard(link: string): Promise<LinkPreview | undefined> {
    const there = this.#known.get(link) ?? this.#building.get(link);
    if (there) return there;
    const building = this.#build(link).finally(() => this.#building.delete(link));
    this.#building.set(link, building);
    return building;
  }

  async #build(link: string): Promise<LinkPreview | undefined> {
    const { clock, log, program, zidure } = this.app;
    const began = clock.steady();
    const card = await (zidure.cards.cardBehind(link) ?? program.linkPreviewFetcher.fetch(link));
    const ms = Math.round(clock.steady() - began);
    log("ui", "link_card", { ok: card !== undefined, img: card?.image !== undefined, ms, why: "auto" });
    // The user may have shared their own profile, and changed it since.
    if (card && !VelmuraProfileLink.tryParse(link, program.build.hosts.web)) this.#known.set(link, card);
    return card;
  }

  /** Gives a message its card, which has to be that of its first link. A message takes one only. */
  async attachLateCard({ contact }: Conversation, message: Message, card: LinkPreview): Promise<boolean> {
    const { deleted, id, linkPreview, text, viewOnce } = message;
    if (linkPreview || viewOnce || deleted || this.app.program.links.firstUrl(text) !== card.url)
      return false;
    message.linkPreview = card;
    this.app.changed(message);
    await this.app.messageStore.setPreview(contact.id, id, card);
    return true;
  }

  /** What is left of a text's card once it is edited: that of another link would open the old address. */
  cardAfter({ linkPreview }: Message, edited: string): LinkPreview | undefined {
    return linkPreview?.url === this.app.program.links.firstUrl(edited) ? linkPreview : undefined;
  }

  /** For a message that has left without a card. */
  async buildCardForSent(conversation: Conversation, message: Message): Promise<boolean> {
    if (!message.mine || message.linkPreview || !message.wireId) return false;
    const card = await this.cardFor(message.text);
    return card !== undefined && this.#attachAndSend(conversation, message, card, { repair: true });
  }

  #complete(conversation: Conversation, message: Message, patience: number): Promise<void> {
    let stop = () => {};
    const stopped = new Promise<undefined>((resolve) => {
      stop = () => resolve(undefined);
    });
    const text = this.#addSoon(conversation, message, patience, stopped).finally(() =>
      this.#waiting.delete(text),
    );
    this.#waiting.set(text, stop);
    return text;
  }

  async #addSoon(
    conversation: Conversation,
    message: Message,
    patience: number,
    stopped: Promise<undefined>,
  ): Promise<void> {
    const asked = this.cardFor(message.text);
    const card = await this.#within(patience, Promise.race([asked, stopped]));
    const waiting = this.app.conversations.asItStands(conversation, message);
    if (!card) this.app.aside("link_card_fail", this.#follow(conversation, message, asked));
    else if (waiting) await this.attachLateCard(conversation, waiting, card);
  }

  async #follow(
    conversation: Conversation,
    message: Message,
    asked: Promise<LinkPreview | undefined>,
  ): Promise<void> {
    const card = await this.#within(longestWait, asked);
    if (!card) return;
    const late = (why: string) => this.app.log("ui", "link_card_late", { ok: false, why });
    const sent = this.app.conversations.asItStands(conversation, message);
    if (!sent) late("no_msg");
    else if (!(await this.#attachAndSend(conversation, sent, card))) late("has_card");
  }

  async #attachAndSend(
    conversation: Conversation,
    message: Message,
    card: LinkPreview,
    { repair = false } = {},
  ): Promise<boolean> {
    const { controls, log, outbox } = this.app;
    if (!(await this.attachLateCard(conversation, message, card))) return false;
    log("ui", "link_card_late", { ok: true, repair });
    // A card tells as much as its text.
    if (outbox.outboxStuck(message)) return true;
    const control = { op: "lp", target: message.wireId, lp: linkPreviewToJson(card) };
    await controls.queue(conversation, control, { siblings: true });
    return true;
  }

  /** Nothing when it takes longer. */
  async #within<T>(ms: number, asked: Promise<T>): Promise<T | undefined> {
    const { clock, ended } = this.app;
    try {
      return await clock.within(ms, () => asked);
    } catch {
      ended.throwIfAborted();
      return undefined;
    }
  }
}

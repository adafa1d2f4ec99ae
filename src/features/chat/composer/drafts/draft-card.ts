import type { Timer } from "#platform/clock.ts";
import type { LinkPreview } from "#records/cards/link-preview.ts";
import type { Visit } from "../../visit.ts";

/** A link's preview is fetched once the user has stopped typing for this long. */
const pause = 600;

/** Without a preview it is still being built. */
export interface ShownCard {
  readonly url: string;
  readonly preview?: LinkPreview;
}

/** The card of the first link in the field: none, then being built, then built, until it is closed or edited away. */
export class DraftCard {
  shown: ShownCard | undefined;
  /** Addresses for which no preview was found. */
  readonly #barren = new Set<string>();
  #pause: Timer | undefined;
  #building = false;

  constructor(
    private readonly visit: Visit,
    /** The address whose card the user has closed. */
    public dismissedUrl?: string,
  ) {}

  /** The address whose card belongs to the text as it stands. */
  get wantedUrl(): string | undefined {
    const { app, draft } = this.visit;
    const url = draft.oneShot.armed.viewOnce ? undefined : app.linkCards.linkOf(draft.text);
    return url === undefined || url === this.dismissedUrl || this.#barren.has(url) ? undefined : url;
  }

  /** Call whenever the text or the options of the draft have changed. */
  watch(): void {
    const { app, clock } = this.visit;
    const url = this.wantedUrl;
    this.#pause?.stop();
    if (url === this.shown?.url) return;
    this.#show(undefined);
    if (url && !this.#building)
      this.#pause = clock.after(pause, () => app.aside("link_card_fail", this.#build(url)));
  }

  dismiss(): void {
    this.dismissedUrl = this.shown?.url;
    this.visit.draft.keep();
    this.watch();
  }

  /** Call when the text was sent. A dismissed card is forgotten only if the message had a link or other options. */
  sent(hadMore: boolean): void {
    if (hadMore) this.dismissedUrl = undefined;
    this.#barren.clear();
  }

  /** One at a time: an address that was typed meanwhile has its turn afterwards. */
  async #build(url: string): Promise<void> {
    let preview: LinkPreview | undefined;
    this.#building = true;
    this.#show({ url });
    try {
      preview = await this.visit.app.linkCards.buildLinkCard(url);
    } finally {
      this.#building = false;
      if (!preview) this.#barren.add(url);
      else if (this.shown?.url === url) this.#show({ url, preview });
      this.watch();
    }
  }

  #show(card: ShownCard | undefined): void {
    if (card === this.shown) return;
    this.shown = card;
    this.visit.changed();
  }
}

import { Family } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import type { Colour } from "#ui/theme/colour.ts";
import { type ColourCode, colourOfCode, readPartColours, withPartColour } from "#ui/theme/skin-colours.ts";

export const dataCardKinds = ["voice", "pings", "links"] as const;
export type DataCardKind = (typeof dataCardKinds)[number];

export const voiceCardActions = ["rename", "forward", "share", "delete"] as const;
export type VoiceCardAction = (typeof voiceCardActions)[number];

/** The colours of the cards on the Data tab, and what the cards of voice notes offer. */
export class CardPrefs extends Family {
  /** A kind without one has the theme's. */
  colours: ReadonlyMap<DataCardKind, ColourCode> = new Map();
  #hidden = new Set<VoiceCardAction>();
  #touched = false;

  override async load(): Promise<void> {
    const stored = readJsonObject((await this.app.secureStore.dataCards.read()) ?? "");
    // What the user has chosen meanwhile counts.
    if (!stored || this.#touched) return;
    this.colours = readPartColours(dataCardKinds, stored.c);
    const hidden = Array.isArray(stored.h) ? stored.h : [];
    this.#hidden = new Set(voiceCardActions.filter((action) => hidden.includes(action)));
    this.app.changed();
  }

  colour(kind: DataCardKind): Colour | undefined {
    return colourOfCode(this.colours.get(kind));
  }

  /** Without a colour it has the theme's again. */
  setColour(kind: DataCardKind, code: ColourCode | undefined): Promise<void> {
    this.colours = withPartColour(this.colours, kind, code);
    return this.#save();
  }

  resetColours(): Promise<void> {
    this.colours = new Map();
    return this.#save();
  }

  shows(action: VoiceCardAction): boolean {
    return !this.#hidden.has(action);
  }

  setShows(action: VoiceCardAction, show: boolean): Promise<void> {
    if (show) this.#hidden.delete(action);
    else this.#hidden.add(action);
    return this.#save();
  }

  async #save(): Promise<void> {
    this.#touched = true;
    this.app.changed();
    const stored = { c: Object.fromEntries(this.colours), h: [...this.#hidden] };
    // The store logs what it can't keep; for a colour, that is enough.
    await this.app.secureStore.dataCards.save(JSON.stringify(stored)).catch(() => {});
  }
}

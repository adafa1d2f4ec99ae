import { Family } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import { StoredChoice } from "#core/settings/stored-choice.ts";
import type { Colour } from "#ui/theme/colour.ts";
import { type ColourCode, colourOfCode, readPartColours, withPartColour } from "#ui/theme/skin-colours.ts";

export const dataCardKinds = ["voice", "pings", "links"] as const;
export type DataCardKind = (typeof dataCardKinds)[number];

export const voiceCardActions = ["rename", "forward", "share", "delete"] as const;
export type VoiceCardAction = (typeof voiceCardActions)[number];

interface Prefs {
  readonly colours: ReadonlyMap<DataCardKind, ColourCode>;
  readonly hidden: readonly VoiceCardAction[];
}

/**
 * The colours of the cards on the Data tab, and what the cards of voice notes offer. A change that can't be stored goes
 * back, and throws.
 */
export class CardPrefs extends Family {
  #prefs = new StoredChoice<Prefs>(this.app, { colours: new Map(), hidden: [] }, ({ colours, hidden }) =>
    this.app.secureStore.dataCards.save(JSON.stringify({ c: Object.fromEntries(colours), h: hidden })),
  );

  /** A kind without one has the theme's. */
  get colours(): Prefs["colours"] {
    return this.#prefs.shown.colours;
  }

  get hasColours(): boolean {
    return this.colours.size > 0;
  }

  override async load(): Promise<void> {
    const { c, h } = readJsonObject((await this.app.secureStore.dataCards.read()) ?? "") ?? {};
    this.#prefs.loaded({
      colours: readPartColours(dataCardKinds, c),
      hidden: voiceCardActions.filter((action) => Array.isArray(h) && h.includes(action)),
    });
  }

  colour(kind: DataCardKind): Colour | undefined {
    return colourOfCode(this.colours.get(kind));
  }

  /** Sets the colour of a kind of cards. Without one, they have the theme's again. */
  setColour(kind: DataCardKind, code: ColourCode | undefined): Promise<void> {
    return this.#change({ colours: withPartColour(this.colours, kind, code) });
  }

  resetColours(): Promise<void> {
    return this.#change({ colours: new Map() });
  }

  shows(action: VoiceCardAction): boolean {
    return !this.#prefs.shown.hidden.includes(action);
  }

  setShows(action: VoiceCardAction, show: boolean): Promise<void> {
    const others = this.#prefs.shown.hidden.filter((one) => one !== action);
    return this.#change({ hidden: show ? others : [...others, action] });
  }

  #change(changes: Partial<Prefs>): Promise<void> {
    return this.#prefs.choose({ ...this.#prefs.shown, ...changes });
  }
}

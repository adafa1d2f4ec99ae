import type { StoredValue } from "#storage/stored-value.ts";
import { Family } from "../family.ts";
import type { AppState } from "../hall.ts";
import { StoredChoice } from "./stored-choice.ts";
import { type Note, type SettingName, type SettingValues, userSettings } from "./user-settings.ts";

/** Seconds. */
const longestReveal = 3600;

const names = Object.keys(userSettings) as SettingName[];

/** Gives the class a typed field for each row of `userSettings`: `app.settings.calmMode`. */
const WithSettings = Family as unknown as new (app: AppState) => Family & Readonly<SettingValues>;

/** What the user has chosen, read at the start and kept from then on. */
export class Settings extends WithSettings {
  readonly #choices = new Map<SettingName, StoredChoice<unknown>>();

  constructor(app: AppState) {
    super(app);
    for (const name of names) {
      const stored = this.#stored(name);
      const choice = new StoredChoice<unknown>(app, stored.usual, (value) => stored.save(value));
      this.#choices.set(name, choice);
      Object.defineProperty(this, name, { get: () => choice.shown });
    }
  }

  override async load(): Promise<void> {
    const { actionSounds } = this.app.secureStore;
    // Tap sounds were removed, so their stored setting is dropped.
    if ((await actionSounds.read()) !== undefined)
      this.app.aside("action_sounds_left", actionSounds.remove());
    for (const [name, choice] of this.#choices) choice.loaded(await this.#stored(name).read());
  }

  /** For what the user chooses. It is done once it is stored. */
  async set<Name extends SettingName>(name: Name, value: SettingValues[Name]): Promise<void> {
    if (this[name] === value) return;
    await this.#choices.get(name)?.choose(value);
    const note: Note | undefined = userSettings[name][1];
    if (note) this.app.log(...note(value as never));
  }

  /** Whether the menu of a message shows this item. "label" is never shown. */
  menuShows(item: string): boolean {
    return item !== "label" && !this.messageMenuOff.has(item);
  }

  async setMenuItem(item: string, shown: boolean): Promise<void> {
    const off = new Set(this.messageMenuOff);
    if (shown) off.delete(item);
    else off.add(item);
    await this.set("messageMenuOff", off);
    this.app.log("ui", "msg_menu_set", { k: item, on: shown });
  }

  /** How long a message to be viewed once stays open; 0 is as long as the user looks at it. */
  setViewOnceRevealSec(seconds: number): Promise<void> {
    return this.set("viewOnceRevealSec", Math.min(Math.max(0, seconds), longestReveal));
  }

  #stored(name: SettingName): StoredValue<unknown> {
    return this.app.secureStore[userSettings[name][0]] as StoredValue<unknown>;
  }
}

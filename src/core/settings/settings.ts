import type { StoredValue } from "#storage/stored-value.ts";
import { Family } from "../family.ts";
import type { AppState } from "../hall.ts";
import { type Note, type SettingName, type SettingValues, userSettings } from "./user-settings.ts";

/** Seconds. */
const longestReveal = 3600;

const names = Object.keys(userSettings) as SettingName[];

/** Gives the class a typed field for each row of `userSettings`: `app.settings.calmMode`. */
const WithSettings = Family as unknown as new (app: AppState) => Family & Readonly<SettingValues>;

/** What the user has chosen, read at the start and kept from then on. */
export class Settings extends WithSettings {
  /** Settings that were changed before the stored values were read. Loading must not overwrite them. */
  #chosen = new Set<SettingName>();

  constructor(app: AppState) {
    super(app);
    for (const name of names) this.#put(name, this.#stored(name).usual);
  }

  override async load(): Promise<void> {
    const { actionSounds } = this.app.secureStore;
    // Tap sounds were removed, so their stored setting is dropped.
    if ((await actionSounds.read()) !== undefined)
      this.app.aside("action_sounds_left", actionSounds.remove());
    for (const name of names) {
      const value = await this.#stored(name).read();
      if (!this.#chosen.has(name)) this.#put(name, value);
    }
  }

  /** For what the user chooses. It is done once it is stored. */
  async set<Name extends SettingName>(name: Name, value: SettingValues[Name]): Promise<void> {
    const before = this[name] as SettingValues[Name];
    if (before === value) return;
    this.#chosen.add(name);
    this.#put(name, value);
    this.app.changed();
    try {
      await this.#stored(name).save(value);
    } catch (error) {
      this.#put(name, before);
      this.app.changed();
      throw error;
    }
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

  #put<Name extends SettingName>(name: Name, value: SettingValues[Name]): void {
    (this as { -readonly [Key in SettingName]: SettingValues[Key] })[name] = value;
  }

  #stored<Name extends SettingName>(name: Name): StoredValue<SettingValues[Name]> {
    return this.app.secureStore[userSettings[name][0]] as unknown as StoredValue<SettingValues[Name]>;
  }
}

import { Family } from "#core/family.ts";
import { PackError } from "#crypto/primitives/signed-pack.ts";
import { logError } from "#platform/log-error.ts";
import type { LangIndexEntry } from "./lang-index.ts";
import type { LangPack } from "./lang-pack.ts";

/** The languages that the user can choose from: installing, choosing, updating and removing them. */
export class Languages extends Family {
  /** The published ones; nothing until they were fetched once. */
  langIndex: readonly LangIndexEntry[] | undefined;
  langIndexError: string | undefined;
  /** The language that is being installed. Others wait until it is. */
  langBusyCode: string | undefined;
  /** The SHA-256 of each installed pack by its language. */
  langInstalled: ReadonlyMap<string, string> = new Map();

  override async load(): Promise<void> {
    const { program, secureStore } = this.app;
    const own = await secureStore.locale.read();
    await program.langStore.restore();
    // An account without a language of its own keeps the one that another account on this computer has chosen.
    const code = own && own !== "en" ? own : program.lang.pack?.code;
    if (code === undefined) return;
    // Before the search for a newer pack, which may take long or fail.
    const speaking = this.app.aside("lang_fail", this.#speakInstalled(code));
    void speaking.then(async () => {
      // Another account on this computer may have removed the pack.
      const isMissing = program.lang.code !== code;
      if (isMissing || this.app.settings.packsAutoUpdate) await this.chooseLanguage(code, { quiet: true });
    });
  }

  /** Somebody may still be looking at a list that couldn't be had. */
  override joined(): void {
    if (this.langIndexError !== undefined) this.app.aside("lang_fail", this.refreshLangIndex());
  }

  /** Speaks this language, which is fetched when there is none or a newer pack of it. Gives what went wrong. */
  async chooseLanguage(code: string, { quiet = false } = {}): Promise<string | undefined> {
    if (code === "en") {
      await this.#speak(undefined);
      return undefined;
    }
    const problem = await this.#busy(
      code,
      "The language could not be installed. Try again in a moment.",
      () => this.#choose(code),
    );
    return quiet ? undefined : problem;
  }

  async updateLanguagePack(code: string): Promise<string | undefined> {
    const { lang, langStore, platform } = this.app.program;
    return this.#busy(code, "The language could not be updated. Try again in a moment.", async () => {
      const entry = this.langIndex?.find((one) => one.code === code);
      if (!entry) throw new PackError("This language is not published right now.");
      const pack = await this.#install(entry);
      if (lang.code === code) lang.use(pack);
      this.langInstalled = await langStore.installed();
      platform.log("packs", "lang_updated", { code });
    });
  }

  /** The one in use stays, and so does one that is being fetched. */
  async removeLanguagePack(code: string): Promise<void> {
    const { lang, langStore, platform } = this.app.program;
    if (code === "en" || code === lang.code || code === this.langBusyCode) return;
    await langStore.remove(code);
    this.langInstalled = await langStore.installed();
    platform.log("packs", "lang_removed", { code });
    this.app.changed();
  }

  async refreshLangIndex(): Promise<void> {
    const { langStore } = this.app.program;
    this.langInstalled = await langStore.installed();
    try {
      this.langIndex = await langStore.fetchIndex();
      this.langIndexError = undefined;
    } catch (error) {
      this.langIndexError =
        error instanceof PackError ? error.message : "The language list could not be read";
    }
    this.app.changed();
  }

  /** The installed languages of which there is another pack by now. */
  get langUpdates(): string[] {
    const isOutdated = ({ code, sha256 }: LangIndexEntry) =>
      this.langInstalled.has(code) && this.langInstalled.get(code) !== sha256;
    return (this.langIndex ?? []).filter(isOutdated).map(({ code }) => code);
  }

  /** Asks nobody whether there is a newer pack. */
  async #speakInstalled(code: string): Promise<void> {
    const { lang, langStore } = this.app.program;
    const installed = lang.code === code ? lang.pack : await langStore.loadInstalled(code);
    if (installed) await this.#speak(installed);
    this.langInstalled = await langStore.installed();
  }

  async #choose(code: string): Promise<void> {
    const { lang, langStore } = this.app.program;
    // Each start chooses the language that is in use already. Reuse its pack, since a new copy would redraw every view.
    const installed = lang.code === code ? lang.pack : await langStore.loadInstalled(code);
    try {
      this.langIndex = await langStore.fetchIndex();
    } catch (error) {
      if (!installed || !(error instanceof PackError)) throw error;
      return this.#speak(installed);
    }
    const entry = this.langIndex.find((one) => one.code === code);
    const pack = entry && entry.sha256 !== installed?.version ? await this.#install(entry) : installed;
    if (!pack) throw new PackError("This language is not published yet.");
    await this.#speak(pack);
    this.langInstalled = await langStore.installed();
  }

  /** A pack is stored only after it has been verified. */
  async #install(entry: LangIndexEntry): Promise<LangPack> {
    const { langStore } = this.app.program;
    const file = await langStore.download(entry);
    const pack = langStore.open(file, entry.code);
    await langStore.save(entry.code, file);
    return pack;
  }

  async #speak(pack: LangPack | undefined): Promise<void> {
    const { lang, langStore, platform } = this.app.program;
    // An account that was closed meanwhile must not change the language.
    if (this.app.ended.aborted) return;
    lang.use(pack);
    await langStore.setActiveCode(pack?.code);
    // Kept also on a full disk, or the next start would speak the last language again. This fails only for an account that is closed.
    await this.app.secureStore.locale.keep(pack?.code).catch(() => {});
    platform.log("lang", "use", { code: lang.code, n: pack?.size });
    this.app.changed();
  }

  /** Does one thing at a time; what is asked for meanwhile is left out. Gives what went wrong, for the user. */
  async #busy(code: string, unforeseen: string, work: () => Promise<void>): Promise<string | undefined> {
    if (this.langBusyCode) return undefined;
    this.langBusyCode = code;
    this.app.changed();
    try {
      await work();
      return undefined;
    } catch (error) {
      if (error instanceof PackError) return error.message;
      logError(this.app.program.platform.log, "lang_fail", error, { code });
      return unforeseen;
    } finally {
      this.langBusyCode = undefined;
      this.app.changed();
    }
  }
}

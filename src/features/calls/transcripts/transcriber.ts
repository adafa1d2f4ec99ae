import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import type { Speech, SpeechLanguages, SpeechPackStatus } from "#platform/platform.ts";

const none: SpeechLanguages = { installed: [], supported: [], translate: [] };

/** The system's speech engine, where there is one. Its failures are answers too. */
export class Transcriber extends Family {
  /** The model of a language. */
  packStatus(locale: string): Promise<SpeechPackStatus> {
    // The system's settings are where an engine that doesn't answer is put right.
    return this.#ask((speech) => speech.packStatus(locale), "unsupported", "settings");
  }

  downloadPack(
    locale: string,
    onProgress: (done: number) => void,
  ): Promise<"installed" | "scheduled" | "failed"> {
    return this.#ask((speech) => speech.downloadPack(locale, onProgress), "failed");
  }

  /** All lists are empty where there is no engine. */
  languages(locale: string): Promise<SpeechLanguages> {
    return this.#ask((speech) => speech.languages(locale), none);
  }

  async summarize(text: string): Promise<string | undefined> {
    if (!text.trim()) return undefined;
    return (await this.#ask((speech) => speech.summarize(text), undefined))?.trim() || undefined;
  }

  async #ask<Answer>(
    question: (speech: Speech) => Promise<Answer>,
    withoutEngine: Answer,
    afterFailure = withoutEngine,
  ): Promise<Answer> {
    const { log, program } = this.app;
    const { speech } = program.platform;
    if (!speech) return withoutEngine;
    try {
      return await question(speech);
    } catch (error) {
      logError(log, "transcriber", error);
      return afterFailure;
    }
  }
}

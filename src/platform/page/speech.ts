import type { Speech, SpeechPackStatus } from "../platform.ts";

type Availability = "available" | "downloadable" | "downloading" | "unavailable";

/** What only some browsers have of the Web Speech API. */
interface RecognitionClass {
  available?(wanted: Wanted): Promise<Availability>;
  install?(wanted: Wanted): Promise<boolean>;
}

interface Wanted {
  langs: readonly string[];
  /** Without it, what is heard goes to the browser's maker. */
  processLocally: true;
}

interface SummarizerClass {
  availability(): Promise<Availability>;
  create(how: object): Promise<{ summarize(text: string): Promise<string>; destroy(): void }>;
}

const { SpeechRecognition, Summarizer } = globalThis as {
  SpeechRecognition?: RecognitionClass;
  Summarizer?: SummarizerClass;
};

const statuses: Readonly<Record<Availability, SpeechPackStatus>> = {
  available: "installed",
  downloadable: "download",
  downloading: "downloading",
  unavailable: "unsupported",
};

/** Some browsers have a summariser that never says whether it is ready. */
const patience = 2000;

/** The browser's own models for speech and summaries, which run on this device. */
export const pageSpeech: Speech | undefined = (SpeechRecognition?.available || Summarizer) && {
  async packStatus(locale) {
    const found = await SpeechRecognition?.available?.(wanted(locale));
    return found ? statuses[found] : "unsupported";
  },
  async downloadPack(locale) {
    return (await SpeechRecognition?.install?.(wanted(locale))) ? "installed" : "failed";
  },
  // A browser tells of one language at a time, and translates none of what it hears.
  languages: async () => ({ installed: [], supported: [], translate: [] }),
  async summarize(text) {
    const late = new Promise<undefined>((resolve) => setTimeout(resolve, patience));
    // A model that would have to be fetched first isn't used: nobody was asked about that.
    if ((await Promise.race([Summarizer?.availability(), late])) !== "available") return undefined;
    const summarizer = await Summarizer?.create({
      type: "key-points",
      format: "plain-text",
      length: "short",
    });
    try {
      return await summarizer?.summarize(text);
    } finally {
      summarizer?.destroy();
    }
  },
};

function wanted(locale: string): Wanted {
  return { langs: [locale], processLocally: true };
}

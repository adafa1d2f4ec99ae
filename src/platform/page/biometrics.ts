import type { Biometrics } from "../credentials.ts";
import type { FingerReader } from "../platform.ts";
import { browserCheck } from "./credentials.ts";

/** In place of the public key that a browser's check has. */
const readerKey = "reader";

/** The browser's own check, or the reader of a system for which browsers have none. */
export function pageBiometrics(reader: FingerReader): Biometrics {
  return {
    possible: async () => (await browserCheck.possible()) || reader.possible(),

    async enrol(prompt) {
      if (await browserCheck.possible()) return browserCheck.enrol(prompt);
      return (await this.verify(readerKey, prompt)) ? readerKey : "";
    },

    async verify(key, prompt) {
      if (key !== readerKey) return browserCheck.verify(key, prompt);
      prompt.show();
      return reader.verify(prompt.cancelled, prompt.missed);
    },
  };
}

import { Door } from "#core/family.ts";
import { MediaVerdicts } from "./media-verdicts.ts";
import { SendCheck } from "./send-check.ts";
import { FlaggedTexts } from "./texts/flagged-texts.ts";

/** Warnings of what may hurt. Everything is judged on this device, and nothing is reported. */
export class Safety extends Door {
  readonly texts = new FlaggedTexts(this.app);
  readonly verdicts = new MediaVerdicts(this.app);
  readonly sendCheck = new SendCheck(this.app);
}

import { Door } from "#core/family.ts";
import { Audience } from "./audience.ts";
import { Posting } from "./posting.ts";
import { Responses } from "./responses.ts";
import { Retracting } from "./retracting.ts";
import { StoryList } from "./story-list.ts";
import { StoryMedia } from "./story-media.ts";

/** What people show to their contacts for a day. One of them is a Vazad. */
export class Flashes extends Door {
  readonly audience = new Audience(this.app);
  readonly list = new StoryList(this.app);
  readonly media = new StoryMedia(this.app);
  readonly posting = new Posting(this.app);
  readonly retracting = new Retracting(this.app);
  readonly responses = new Responses(this.app);
}

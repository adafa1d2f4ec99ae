import { ChangeNotifier } from "#core/change-notifier.ts";
import type { AppState } from "#core/hall.ts";
import { AccountClock, type Clock } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Words } from "#ui/language/lang.ts";
import type { SnackOptions } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { Attention } from "./attention.ts";
import { Draft } from "./composer/drafts/draft.ts";
import type { Drafts } from "./composer/drafts/drafts.ts";
import { VoiceNote } from "./composer/voice/voice-note.ts";
import { ListPlace } from "./list/list-place.ts";
import { Hits } from "./search/hits.ts";
import { Selection } from "./selection/selection.ts";

/** The fields that the parts of a visit need. A base class, so that they are set before the parts are built. */
class VisitBase extends ChangeNotifier {
  protected readonly end = new AbortController();
  /** Fires when the user has left the chat. */
  readonly ended = this.end.signal;
  /** Its timers end with the visit. What has to outlive it takes `app.clock`. */
  readonly clock: Clock;

  constructor(
    readonly app: AppState,
    readonly conversation: Conversation,
    /** Without them, what was typed goes with the visit. */
    readonly drafts?: Drafts,
    /** Where the user is asked. Without a screen, nobody is. */
    readonly here?: Place,
  ) {
    super();
    this.clock = new AccountClock(app.clock, (error) => logError(app.log, "timer", error), this.ended);
  }
}

/**
 * The state of one open conversation, apart from how it is drawn. It has its own change notifications, so that a
 * key press doesn't redraw the rest of the window.
 */
export class Visit extends VisitBase {
  readonly attention = new Attention(this);
  readonly list = new ListPlace(this);
  readonly hits = new Hits(this);
  readonly draft = new Draft(this);
  readonly voice = new VoiceNote(this);
  readonly selection = new Selection(this);

  /** The user has left, or the chat has gone: a deletion and the lock take it away before its screen is closed. */
  get isOver(): boolean {
    const { app, conversation, ended } = this;
    return ended.aborted || app.ended.aborted || !app.conversations.has(conversation);
  }

  /** Tells the user, unless they have left meanwhile. */
  snack(words: Words, options?: SnackOptions): void {
    if (!this.ended.aborted) this.app.snacks.showVelmuraSnack(words, options);
  }

  leave(): void {
    this.end.abort();
  }
}

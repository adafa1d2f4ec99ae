/*
 * Shows the sheet in which a new Vazad is made from words, photos, videos or sound. It makes posts
 * but mostly leaves the posting to its opener: closing with a list hands that list over. The
 * exception is media chosen while words stand in the field: these are posted from here, so that
 * the sheet can stay open with the words. Chosen, dropped and pasted media all go through the one
 * action `pick`.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { openStoryHistory } from "../history/open-history.ts";
import { pickAudio, pickPhotosAndVideos, postsOfFiles } from "./picks.ts";
import { type Post, postAside } from "./post-all.ts";
import styles from "./story-composer.module.css";

/**
 * The limit of the field, in characters. A longer text is cut, and the user is told so.
 */
const longestText = 280;
/**
 * Stands in the sheet and also in the question before dropped or pasted files are posted.
 */
const whoSees = "Shared end-to-end encrypted with your :Handles only · their apps remove it after 24h";

interface StoryComposerProps {
  /** Where the sheet was opened. */
  opener: Place;
  /** What its field has at first. */
  words: string;
}

/** Makes a new Vazad, and gives how to post it. */
export function StoryComposer({ close, opener, words }: StoryComposerProps & PageProps<readonly Post[]>) {
  const here = usePlace();
  const { app } = here;
  const [text, setText] = useState(words);
  // Blanks alone don't count as words: they neither keep the sheet open nor can be posted.
  const hasWords = text.trim() !== "";
  // With words in the field, leaving the sheet asks before they are discarded.
  useChangedForm(hasWords);

  const pick = useAction(async (choose: typeof pickAudio) => {
    const posts = await choose(here);
    // Choosing can take long. If the user chose nothing, or the sheet has gone in the meantime,
    // nothing is posted.
    if (posts.length === 0 || here.gone) return;
    // `close` would take the unposted words with it, so with words the media are posted aside.
    if (hasWords) postAside(app, posts);
    else close(posts);
  });

  /** Takes what was dropped or pasted, and asks first: that is sooner done than meant for everybody. */
  function take({ files, folders }: Transferred): void {
    // Files that came along with a folder still go on to the question below.
    if (folders > 0) showVelmuraSnack(here, "Folders cannot be sent — drop the files inside them");
    const title = "Vazad photos or videos";
    const ask = { icon: "photoLibrary", title, body: whoSees, confirmLabel: "Vazad it" } as const;
    // A "no" gives an empty list, which `pick` treats like a choice that was left.
    if (files.length > 0)
      pick.run(async () => ((await velmuraConfirm(here, ask)) ? postsOfFiles(app, files) : []));
  }

  function postText(): void {
    // The text is handed over as typed, blanks at its ends included, and as a list of one post.
    if (hasWords) close([() => app.flashes.posting.postTextStory(text)]);
  }

  function showHistory(): void {
    // The sheet closes first, so the history is opened from `opener`, the place that stays.
    close();
    app.aside("story_history_fail", openStoryHistory(opener));
  }

  return (
    <DropZoneArea enabled label="New Vazad" onDrop={take} onPaste={take}>
      <div className={styles.composer} data-testid="story-composer">
        <div className={styles.title}>
          <IconOrb name="autoAwesome" size={40} />
          <Text as="h2">New Vazad</Text>
        </div>
        <Text as="p" className={styles.note}>
          {whoSees}
        </Text>
        <TextField
          name="New Vazad"
          value={text}
          onChange={setText}
          hint="Say something…"
          maxLines={3}
          maxLength={longestText}
          capitalization="sentences"
          autofocus
          testId="flash-text"
        />
        <div className={styles.media}>
          <MediaOrb
            icon="photoLibrary"
            label="Photos & videos"
            busy={pick.busy}
            onTap={() => pick.run(pickPhotosAndVideos)}
          />
          <MediaOrb icon="mic" label="Audio Vazad" busy={pick.busy} onTap={() => pick.run(pickAudio)} />
          <Text as="p" className={styles.note}>
            Posted as soon as you choose them
          </Text>
        </div>
        <VelmuraButtonBar gap={10}>
          <VelmuraButton label="Vazad it" icon="send" onPressed={postText} testId="flash-it" />
          <VelmuraButton
            label="My Flashbacks"
            icon="autoAwesomeMotion"
            kind="secondary"
            onPressed={showHistory}
            testId="my-flashbacks"
          />
        </VelmuraButtonBar>
      </div>
    </DropZoneArea>
  );
}

interface MediaOrbProps {
  icon: IconName;
  label: string;
  /**
   * Both orbs get the same value, since both run through `pick`: while one is choosing, the other
   * shows as busy too.
   */
  busy: boolean;
  onTap: () => void;
}

function MediaOrb({ busy, icon, label, onTap }: MediaOrbProps) {
  // `aria-disabled` marks the orb as unavailable but leaves it in reach of the keyboard, which
  // `disabled` wouldn't.
  return (
    <TipButton className={styles.orb} label={label} aria-disabled={busy} onClick={onTap}>
      <GradientIcon name={icon} size={26} />
    </TipButton>
  );
}

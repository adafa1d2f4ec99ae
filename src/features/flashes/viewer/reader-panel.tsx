/*
 * Offers the reader of somebody else's Flash a row of quick reactions, a picker for another emoji,
 * and a reply. A quick reaction is sent straight from the tap, whereas the picker and the reply
 * run inside `answer`, which keeps the page standing until the dialog and the sending are done.
 * Both ways of reacting write to `reacted`, which marks the chosen chip.
 */
import { useState } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { showFullEmojiPicker } from "#ui/emoji/emoji-sheet.ts";
import { ReactionChip, ReactionPlus } from "#ui/emoji/reaction-buttons.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import type { StoryItem } from "../story-item.ts";
import styles from "./panels.module.css";

/**
 * Each emoji is also the React key of its chip, so none may stand here twice.
 */
const quickReactions = ["❤️", "😂", "😮", "😢", "👍", "🔥", "🙏", "👏"];

interface PanelProps {
  item: StoryItem;
  /** The page stays as it is until this is done. */
  answer: (work: () => Promise<void>) => Promise<void>;
}

/** Below somebody else's: what the user can answer. */
export function ReaderPanel({ answer, item }: PanelProps) {
  const here = usePlace();
  const { responses } = here.app.flashes;
  // Kept with the id it was meant for: the panel stays mounted when the page turns, and comparing
  // that id below keeps a ❤️ given to one Flash from being marked on the next.
  const [reacted, setReacted] = useState<{ to: string; emoji: string }>();
  const canAnswer = useApp(() => responses.canAnswer(item));

  const react = useAction(async (emoji: string) => {
    setReacted({ to: item.id, emoji });
    await responses.reactToStory(item, emoji);
  });
  const pick = useAction(() =>
    answer(async () => {
      const emoji = await showFullEmojiPicker(here);
      // Asked after the wait, since the place may have gone while the picker was open. Without an
      // emoji nothing is marked or sent.
      if (!emoji || here.gone) return;
      setReacted({ to: item.id, emoji });
      await responses.reactToStory(item, emoji);
    }),
  );
  const reply = useAction(() =>
    answer(async () => {
      const text = await velmuraPrompt(here, {
        icon: "reply",
        title: "Reply to Vazad",
        hint: "Your reply…",
        confirmLabel: "Send",
        maxLines: 3,
        capitalization: "sentences",
      });
      // Checked from left to right: without a text, or once the place has gone, nothing is sent,
      // and the notice appears only if `replyToStory` reports success.
      if (text && !here.gone && (await responses.replyToStory(item, text)))
        showVelmuraSnack(here, "Reply sent", { kind: "success" });
    }),
  );

  // Stands after the hooks, because React needs the same ones on each render, whether or not the
  // item can be answered.
  if (!canAnswer) return null;
  return (
    <div className={styles.panel} data-testid="story-answers">
      <div className={styles.reactions} data-once>
        <div className={styles.chips}>
          {quickReactions.map((emoji) => (
            <ReactionChip
              key={emoji}
              emoji={emoji}
              chosen={reacted?.to === item.id && emoji === reacted.emoji}
              onTap={() => react.run(emoji)}
            />
          ))}
        </div>
        <span className={styles.divider} />
        <ReactionPlus onTap={pick.run} />
      </div>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Reply to Vazad" icon="reply" onPressed={reply.run} testId="story-reply" />
      </VelmuraButtonBar>
    </div>
  );
}

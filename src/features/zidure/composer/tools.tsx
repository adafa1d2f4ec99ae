/*
 * Draws the tools that add something to a post, as buttons in a named section. `Tool` runs its
 * deed through `useAction`; the voice and section tools build on it and read their state from the
 * draft.
 */
import { type ReactNode, type RefObject, useEffect } from "react";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { useTabInFront } from "../front/use-tab-in-front.ts";
import styles from "./composer.module.css";
import type { PostDraft } from "./post-draft.ts";
import { useDraft } from "./use-draft.ts";

/** What can be added to a post, below it. */
export function Tools({ children }: { children: ReactNode }) {
  const lang = useLang();
  return (
    <section className={styles.tools} aria-label={lang.tx("Add to your post")}>
      {children}
    </section>
  );
}

interface ToolProps {
  label: string;
  icon: IconName;
  disabled: boolean;
  danger?: boolean;
  run: () => unknown;
  testId: string;
}

/** Something that can be added to a post. */
export function Tool({ danger, disabled, icon, label, run, testId }: ToolProps) {
  const action = useAction(run);
  return (
    <IconButton
      icon={icon}
      size={24}
      label={label}
      className={styles.tool}
      disabled={disabled}
      data-danger={danger}
      data-testid={testId}
      onClick={() => action.run()}
    />
  );
}

/** Begins a voice note, and ends it. */
export function VoiceTool({ draft, testId }: { draft: PostDraft; testId: string }) {
  // A draft holds one voice note: once there is one, the button stays disabled until it is
  // removed. While recording there is none yet, so the same button can stop it.
  const { disabled, recording } = useDraft(draft, ({ busy, media }) => ({
    disabled: busy || media.note !== undefined,
    recording: media.recording,
  }));
  const inFront = useTabInFront();
  // Whoever turns to their chats doesn't see any more that the microphone listens.
  useEffect(() => {
    // The toggle would also begin a recording, hence the check that one is running.
    if (recording && !inFront) void draft.media.toggleVoice();
  }, [draft, inFront, recording]);
  return (
    <Tool
      label={recording ? "Stop" : "Voice note"}
      icon={recording ? "stop" : "mic"}
      danger={recording}
      disabled={disabled}
      run={() => draft.media.toggleVoice()}
      testId={testId}
    />
  );
}

interface SectionToolProps {
  draft: PostDraft;
  field: RefObject<HTMLTextAreaElement | null>;
  testId: string;
}

/** Begins a section where the cursor is. */
export function SectionTool({ draft, field, testId }: SectionToolProps) {
  const busy = useDraft(draft, ({ busy }) => busy);
  // Comes after `useDraft`, since React needs the same hooks in every drawing.
  if (!draft.hasSections) return null;
  function addSection(): void {
    // Without a field both ends are -1, which no real cursor can be. The range is read before the
    // focus moves and handed to the draft, which puts the section there.
    const { selectionEnd: end = -1, selectionStart: start = -1 } = field.current ?? {};
    field.current?.focus();
    draft.addSection({ start, end });
  }
  return <Tool label="Add a section" icon="title" disabled={busy} run={addSection} testId={testId} />;
}

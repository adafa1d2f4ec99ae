import type { RefObject } from "react";
import type { IconName } from "#ui/elements/icon.tsx";
import { IconButton } from "#ui/elements/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./composer.module.css";
import { addFromCamera, addFromGallery, addGif } from "./media-tools.ts";
import type { PublicDraft } from "./public-draft.ts";
import { useDraft } from "./use-draft.ts";

interface ToolRowProps {
  draft: PublicDraft;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** What can be added to a post, and how much of its room is taken. */
export function ToolRow({ draft, field }: ToolRowProps) {
  const here = usePlace();
  const { busy, hasNote, recording } = useDraft(draft, ({ busy, media }) => ({
    busy,
    hasNote: media.note !== undefined,
    recording: media.recording,
  }));

  function addSection(): void {
    const { selectionEnd: end = -1, selectionStart: start = -1 } = field.current ?? {};
    draft.addSection({ start, end });
    field.current?.focus();
  }

  const all = { disabled: busy };
  return (
    <div className={styles.tools}>
      <Tool
        name="gallery"
        label="Gallery"
        icon="photoLibrary"
        run={() => addFromGallery(here, draft)}
        {...all}
      />
      <Tool name="camera" label="Camera" icon="photoCamera" run={() => addFromCamera(here, draft)} {...all} />
      <Tool name="gif" label="GIF" icon="gifBox" run={() => addGif(here, draft)} {...all} />
      <Tool
        name="voice"
        label={recording ? "Stop" : "Voice note"}
        icon={recording ? "stop" : "mic"}
        danger={recording}
        disabled={busy || hasNote}
        run={() => draft.media.toggleVoice()}
      />
      {draft.options.form !== "clip" && (
        <Tool name="section" label="Add a section" icon="title" run={addSection} {...all} />
      )}
      <Counter draft={draft} />
    </div>
  );
}

interface ToolProps {
  name: string;
  label: string;
  icon: IconName;
  disabled: boolean;
  danger?: boolean;
  run: () => unknown;
}

function Tool({ danger, disabled, icon, label, name, run }: ToolProps) {
  const action = useAction(run);
  return (
    <IconButton
      icon={icon}
      size={24}
      label={label}
      className={styles.tool}
      disabled={disabled}
      data-danger={danger}
      data-testid={`v4-post-${name}`}
      onClick={() => action.run()}
    />
  );
}

function Counter({ draft }: { draft: PublicDraft }) {
  const { chars, most } = useDraft(draft, ({ chars, limits }) => ({ chars, most: limits.chars }));
  return (
    <Text
      verbatim
      className={styles.count}
      data-full={chars > most - Math.floor(most / 10)}
      data-testid="v4-post-count"
    >
      {`${chars} / ${most}`}
    </Text>
  );
}

/*
 * Draws the row of tools below a public post, with the count of its characters at the end. Each
 * tool changes the shared draft, and `useDraft` brings those changes back to the row and the
 * counter.
 */
import type { RefObject } from "react";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./composer.module.css";
import { addFromCamera, addFromGallery, addGif } from "./media-tools.ts";
import type { PublicDraft } from "./public-draft.ts";
import { SectionTool, Tool, Tools, VoiceTool } from "./tools.tsx";
import { useDraft } from "./use-draft.ts";

interface ToolRowProps {
  draft: PublicDraft;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** What can be added to a public post, and how much of its room is taken. */
export function ToolRow({ draft, field }: ToolRowProps) {
  const here = usePlace();
  // Spread into the three media tools, which thus stop together while the draft is busy. The voice
  // and section tools look at that themselves.
  const all = { disabled: useDraft(draft, ({ busy }) => busy) };
  return (
    <Tools>
      <Tool
        label="Gallery"
        icon="photoLibrary"
        run={() => addFromGallery(here, draft)}
        testId="v4-post-gallery"
        {...all}
      />
      <Tool
        label="Camera"
        icon="photoCamera"
        run={() => addFromCamera(here, draft)}
        testId="v4-post-camera"
        {...all}
      />
      <Tool label="GIF" icon="gifBox" run={() => addGif(here, draft)} testId="v4-post-gif" {...all} />
      <VoiceTool draft={draft} testId="v4-post-voice" />
      <SectionTool draft={draft} field={field} testId="v4-post-section" />
      <Counter draft={draft} />
    </Tools>
  );
}

function Counter({ draft }: { draft: PublicDraft }) {
  // Where the draft has no fixed form, `limits` are those of a chapter, so the maximum stays put
  // when a clip grows into one. The last tenth counts as full: with a maximum of 300, that begins
  // at 271.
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

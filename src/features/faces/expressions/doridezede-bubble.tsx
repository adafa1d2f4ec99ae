/*
 * Draws a reaction message in three stages: its text is decoded to a reference, the reference is
 * looked up among the packs, and the face is read asynchronously and handed to the composite. Each
 * stage has its own way out: an unreadable text gets a notice, a pack or template that isn't here
 * gets a button to the packs, and a face that isn't there gives way to the template's character.
 */
import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { useChatPlace } from "#features/chat/visit-scope.tsx";
import { decodeMmRef, type MmRef, selfIdentity } from "#records/media/mm-ref.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import { openReactionPacks } from "../add-ons/open-reaction-packs.ts";
import type { MmPack, MmTemplate } from "../packs/mm-pack.ts";
import styles from "./expressions.module.css";
import { faceOwner } from "./expressions.ts";
import { MmComposite } from "./mm-composite.tsx";
import type { MmIdentity } from "./mm-identity.ts";

/** A reaction in a chat. Without its pack, it leads to where that can be had. */
export function DorideZedeBubble({ conversation, message }: BubbleProps) {
  const ref = decodeMmRef(message.text);
  // Selected from the app's state, so the bubble is drawn again once the packs are loaded or this
  // one is added.
  const { loaded, pack } = useApp(({ faces: { packs } }) => ({
    loaded: packs.loaded,
    pack: ref && packs.mmPack(ref.packId),
  }));
  const template = pack?.templates.find(({ id }) => id === ref?.templateId);
  if (ref && pack && template)
    return (
      <Composite pack={pack} template={template} reaction={ref} sender={faceOwner(conversation, message)} />
    );
  // Until the packs are loaded, an empty box holds the place, as the pack may yet turn out to be
  // here. A text that can't be read doesn't wait for that.
  return ref && !loaded ? <div className={styles.missing} /> : <Missing packId={ref?.packId} />;
}

interface CompositeProps {
  pack: MmPack;
  template: MmTemplate;
  reaction: MmRef;
  /** Nobody for the user's own. */
  sender: string | undefined;
}

function Composite({ pack, template, reaction, sender }: CompositeProps) {
  const lang = useLang();
  const identity = useIdentity(pack, template, reaction, sender);
  // Stickers are drawn at 153 instead of 180 and never get rounded corners; other templates get
  // them only with a background. A template with an `fps` below 1 stands still.
  const isSticker = template.kind === "sticker";
  return (
    <div role="img" aria-label={lang.tx("Reaction: {0}", template.name)} data-testid="reaction-bubble">
      <MmComposite
        pack={pack}
        template={template}
        identity={identity}
        animate={template.n >= 2 && template.fps >= 1}
        size={isSticker ? 153 : 180}
        radius={!isSticker && template.bg ? 16 : undefined}
      />
    </div>
  );
}

/** Nothing until the face is there. */
function useIdentity(
  pack: MmPack,
  template: MmTemplate,
  { identity, packId, templateId }: MmRef,
  sender: string | undefined,
): MmIdentity | undefined {
  // `ownFace` isn't used by the read itself, which looks the path up again. It is there as a
  // dependency: a new face set lies at a new path, and that change starts the read anew.
  const { expressions } = useAppState().faces;
  // Another face set may come while the chat is open.
  const ownFace = useApp(({ faces }) => (identity === selfIdentity ? faces.cards.pathOf(sender) : undefined));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the face is looked for by that path
  const { value: face } = useRead(
    async () =>
      (await expressions.mmFaceFor({ identity, packId, templateId }, sender)) ??
      (await expressions.mmFallbackFace(pack, template)),
    [expressions, pack, template, identity, packId, templateId, sender, ownFace],
  );
  return face;
}

function Missing({ packId }: { packId: string | undefined }) {
  // Stands before the early return, since hooks must run in the same order on each render.
  const here = useChatPlace();
  if (packId === undefined)
    return (
      <div className={styles.missing}>
        <Icon name="theaterComedy" size={30} />
        <Text>A reaction this build cannot read</Text>
      </div>
    );
  return (
    <button
      type="button"
      className={`${styles.missing} ${styles.get}`}
      data-testid="reaction-missing"
      onClick={() => openReactionPacks(here, packId)}
    >
      <Icon name="theaterComedy" size={30} />
      <Text slots={[packId]}>{'A reaction from the "{0}" pack — tap to get it'}</Text>
    </button>
  );
}

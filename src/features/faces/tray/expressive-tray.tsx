/*
 * Shows the tray in which a reaction or sticker is searched, previewed and confirmed, and closes
 * with one answer for the caller. The tray component holds the query, the kind, the chosen
 * character and the open hit, and hands them down; the parts below it report back through
 * callbacks. Faces are decoded in the background and shared by the character row, the grid and the
 * preview, each of which must cope with a face that isn't there yet. Tapping a tile only opens the
 * preview, and sending happens from there.
 */
import { useCallback, useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { MmRef } from "#records/media/mm-ref.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { TextButton, VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { GridInSight } from "#ui/lists/grid-in-sight.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { Reach } from "#ui/reach.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { type Paint, Painting } from "#ui/theme/painting.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { MmComposite } from "../expressions/mm-composite.tsx";
import { characterIdentity, type MmIdentity } from "../expressions/mm-identity.ts";
import type { MmCharacter, MmKind, MmPack } from "../packs/mm-pack.ts";
import styles from "./expressive-tray.module.css";
import { type MmHit, searchPacks } from "./mm-index.ts";

/**
 * The three strings ask for another screen, and attachSticker treats whatever is none of them as a
 * reference to send.
 */
export type TrayAnswer = MmRef | "::get-packs::" | "::classic-stickers::" | "::emoji::";

type Faces = ReadonlyMap<string, MmIdentity>;

/**
 * The pack is part of the key because two packs may have the same character: "p/ann" and "q/ann"
 * are separate faces.
 */
const faceKey = (pack: MmPack, character: string) => `${pack.id}/${character}`;

/** Where a reaction is chosen. Nothing is fetched while it is open. */
export function ExpressiveTray({ close }: PageProps<TrayAnswer>) {
  const lang = useLang();
  const packs = useApp(({ faces }) => faces.packs.mmPacks);
  const device = lang.tx(useAppState().program.platform.device.word);
  const faces = useFaces(packs);
  const [query, setQuery] = useState("");
  const [kind, setKind] = useState<MmKind>("loop");
  // The first pack is looked at only when the tray mounts. If there is none, this stays "" until a
  // character is tapped, and Results then shows the templates of all characters, also when packs
  // arrive meanwhile.
  const [chosen, setChosen] = useState(packs[0]?.characters[0]?.id ?? "");
  const [open, setOpen] = useState<MmHit>();
  // While a reaction is open, the way back closes only the preview, and the tray with its query
  // stays.
  useWayBack(open !== undefined, () => setOpen(undefined));
  // Takes the chosen character's face from the hit's own pack, or else the face of the character
  // that the template was made with. Gives undefined as long as neither is decoded.
  const identityOf = ({ pack, template }: MmHit) =>
    faces.get(faceKey(pack, chosen)) ?? faces.get(faceKey(pack, template.character));

  return (
    <div className={styles.tray}>
      <SheetGrabber />
      <div className={styles.views}>
        <Reach className={styles.browsing} covered={open !== undefined}>
          <VelmuraSearchField
            hint={lang.tx("Search reactions — on this {0} only", device)}
            value={query}
            onChange={setQuery}
          />
          <div className={styles.header} data-testid="tray-header">
            <Characters packs={packs} faces={faces} chosen={chosen} onChoose={setChosen} />
            <span className={styles.divider} />
            <Pill label="Reactions" on={kind === "loop"} onTap={() => setKind("loop")} />
            <Pill label="Stickers" on={kind === "sticker"} onTap={() => setKind("sticker")} />
          </div>
          <OldPacksNotice packs={packs} onUpdate={() => close("::get-packs::")} />
          <div className={styles.results} data-scrolls>
            {packs.length === 0 ? (
              <NoPacks device={device} onGet={() => close("::get-packs::")} />
            ) : (
              <Results
                packs={packs}
                query={query}
                kind={kind}
                chosen={chosen}
                identityOf={identityOf}
                onOpen={setOpen}
              />
            )}
          </div>
          <VelmuraButtonBar
            fullWidth
            note={["Drawn on your {0} · nothing fetched, nothing tracked", device]}
            noteTestId="tray-note"
          >
            <VelmuraButton
              kind="secondary"
              label="Emoji"
              icon="addReaction"
              onPressed={() => close("::emoji::")}
            />
            <VelmuraButton
              kind="secondary"
              label="Classic stickers"
              icon="emojiEmotions"
              onPressed={() => close("::classic-stickers::")}
              testId="tray-classic-stickers"
            />
          </VelmuraButtonBar>
        </Reach>
        {open && (
          <Preview
            hit={open}
            identity={identityOf(open)}
            onSend={() => close(refOf(open, chosen))}
            onBack={() => setOpen(undefined)}
          />
        )}
      </div>
    </div>
  );
}

/** The faces of all characters, as they are decoded. */
function useFaces(packs: readonly MmPack[]): Faces {
  const app = useAppState();
  const [faces, setFaces] = useState<Faces>(new Map());
  // Runs again when the packs change. Faces that are already in the map stay there meanwhile, so
  // they don't flicker.
  useEffect(() => {
    let gone = false;
    async function load(pack: MmPack, character: MmCharacter): Promise<void> {
      const identity = characterIdentity(await app.faces.assets.characterFace(pack, character));
      // Loads end in any order, so each adds to the newest map rather than to the one it started
      // with. The map is copied because React skips a state that is the same object. Once the
      // effect is cleaned up, late faces are dropped.
      if (!gone) setFaces((all) => new Map(all).set(faceKey(pack, character.id), identity));
    }
    // Each face is a load of its own, so one that fails doesn't keep the others from showing.
    for (const pack of packs)
      for (const character of pack.characters) app.aside("mm_face_fail", load(pack, character));
    return () => {
      gone = true;
    };
  }, [app, packs]);
  return faces;
}

interface CharactersProps {
  packs: readonly MmPack[];
  faces: Faces;
  chosen: string;
  onChoose: (id: string) => void;
}

/** Each character once, with the face from the first pack that has it. */
function Characters({ packs, faces, chosen, onChoose }: CharactersProps) {
  const characters = new Map<string, { name: string; face: MmIdentity | undefined }>();
  for (const pack of packs)
    for (const { id, name } of pack.characters) {
      // Name and place in the row come from the first pack with this id, as setting a key again
      // doesn't move it in a Map. The face comes from the first pack whose face is decoded. If
      // "ann" is in p and q and only q's face is ready, that one shows until p's arrives, which
      // then wins because p is visited first.
      const known = characters.get(id);
      const face = known?.face ?? faces.get(faceKey(pack, id));
      characters.set(id, { name: known?.name ?? name, face });
    }
  // Until there is a face, the first character of the name stands in. Spreading the string splits
  // it by code points, so an emoji made of a surrogate pair isn't cut in half; an empty name gives
  // "?".
  return [...characters].map(([id, { name, face }]) => (
    <TipButton
      key={id}
      label={name}
      className={styles.character}
      aria-pressed={id === chosen}
      data-testid={`tray-char-${id}`}
      onClick={() => onChoose(id)}
    >
      {face ? <Face identity={face} /> : <Text verbatim>{[...name][0] ?? "?"}</Text>}
    </TipButton>
  ));
}

function Face({ identity }: { identity: MmIdentity }) {
  const { image } = identity.faces.neutral;
  // The function stays the same as long as the image does, so Painting gets a new one only for
  // another face.
  const paint = useCallback<Paint>(
    (pen, width, height) => {
      // A width of zero would make the scale infinite.
      if (image.width === 0) return;
      // The larger ratio fills the whole area and lets the rest hang over evenly. An image of 100
      // by 200 in an area of 50 by 50 has the ratios 0.5 and 0.25, so it is drawn 50 by 100,
      // starting 25 above the top edge.
      const scale = Math.max(width / image.width, height / image.height);
      const w = image.width * scale;
      const h = image.height * scale;
      pen.drawImage(image, (width - w) / 2, (height - h) / 2, w, h);
    },
    [image],
  );
  return <Painting paint={paint} />;
}

function Pill({ label, on, onTap }: { label: string; on: boolean; onTap: () => void }) {
  return (
    <button type="button" className={styles.pill} aria-pressed={on} onClick={onTap}>
      <Text>{label}</Text>
    </button>
  );
}

/** Without expressions, a face only rides on its frame. */
function OldPacksNotice({ packs, onUpdate }: { packs: readonly MmPack[]; onUpdate: () => void }) {
  const updates = useApp(({ faces }) => faces.packs.mmUpdatesAvailable);
  // One template without expr in any pack is enough for the notice. With no packs at all this
  // holds trivially, and NoPacks speaks instead.
  if (packs.every(({ templates }) => templates.every(({ expr }) => expr))) return null;
  // Without an update there is nothing to tap, so the notice is plain text; otherwise it is a
  // button that leaves the tray for the packs.
  if (updates === 0)
    return (
      <div className={styles.notice}>
        <Icon name="update" size={18} />
        <Text>A pack here is from before the moods — faces ride still on it</Text>
      </div>
    );
  return (
    <button type="button" className={`${styles.notice} ${styles.tap}`} onClick={onUpdate}>
      <Icon name="update" size={18} />
      <Text>Update your reaction packs — the new ones carry the moods</Text>
      <Icon name="chevronRight" size={18} />
    </button>
  );
}

interface ResultsProps {
  packs: readonly MmPack[];
  query: string;
  kind: MmKind;
  chosen: string;
  identityOf: (hit: MmHit) => MmIdentity | undefined;
  onOpen: (hit: MmHit) => void;
}

function Results({ packs, query, kind, chosen, identityOf, onOpen }: ResultsProps) {
  // The search ranks first and the filter keeps that order. An empty chosen lets every character
  // through.
  const hits = searchPacks(packs, query, kind).filter(
    ({ template }) => !chosen || template.character === chosen,
  );
  if (hits.length === 0)
    return (
      <Text as="p" className={styles.nothing} slots={[query]}>
        {'Nothing for "{0}"'}
      </Text>
    );
  // Template ids are told apart by their pack, so two packs may use the same one. A tile that is
  // 92 wide is 112 high.
  return (
    <GridInSight
      name="Reactions"
      items={hits}
      keyOf={({ pack, template }) => `${pack.id}/${template.id}`}
      leastWidth={92}
      heightOf={(width) => width + 20}
      gap={10}
    >
      {(hit, tabIndex) => (
        <button
          type="button"
          className={styles.tile}
          tabIndex={tabIndex}
          data-testid={`tray-${hit.template.id}`}
          onClick={() => onOpen(hit)}
        >
          <MmComposite {...hit} identity={identityOf(hit)} animate={false} size={120} radius={10} fill />
          <Text verbatim maxLines={1}>
            {hit.template.name}
          </Text>
        </button>
      )}
    </GridInSight>
  );
}

function NoPacks({ device, onGet }: { device: string; onGet: () => void }) {
  return (
    <div className={styles.empty}>
      <Icon name="theaterComedy" size={44} />
      <Text as="strong" slots={[device]}>
        {"No reaction pack on this {0} yet"}
      </Text>
      <Text as="p">
        Packs are small, signed by Velmura and fetched from our site — your choice, any time.
      </Text>
      <VelmuraButton label="Get reaction packs" icon="download" onPressed={onGet} testId="tray-get-packs" />
    </div>
  );
}

interface PreviewProps {
  hit: MmHit;
  identity: MmIdentity | undefined;
  onSend: () => void;
  onBack: () => void;
}

function Preview({ hit, identity, onSend, onBack }: PreviewProps) {
  // The reaction moves here, while the tiles in the grid are stills.
  return (
    <Reach className={styles.preview} covered={false}>
      <MmComposite {...hit} identity={identity} animate size={240} radius={18} />
      <Text as="strong" verbatim>
        {hit.template.name}
      </Text>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Send" icon="send" onPressed={onSend} testId="tray-send" />
        <TextButton label="Back" onPressed={onBack} />
      </VelmuraButtonBar>
    </Reach>
  );
}

/** The reference to a reaction, with the chosen character where the pack has them. */
function refOf({ pack, template }: MmHit, chosen: string): MmRef {
  // The identity in a reference has to be a character of the same pack. If chosen is "" or belongs
  // to another pack only, the template's own character is sent.
  const has = pack.characters.some(({ id }) => id === chosen);
  return { packId: pack.id, templateId: template.id, identity: has ? chosen : template.character };
}

/*
 * Edits one group of surfaces, whichever it is given: the group's table entry decides the title,
 * the sample, the rows and whether there is a border switch. Each change is a function from the
 * skin of that moment to the next one, so it builds on what was changed meanwhile instead of on
 * the skin last drawn.
 */
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { withSurface } from "#ui/theme/surface-skin.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { SwatchRow } from "../colours/swatch-row.tsx";
import { EditorSwitch, ResetButton } from "../editor-parts.tsx";
import { useSurfaceSkin } from "../use-skins.ts";
import { lookOfRow, type SurfaceGroup, withoutGroup } from "./surface-groups.ts";
import { SurfacePreview } from "./surface-preview.tsx";

/** The colours of one group of surfaces. One that is hard to read is used all the same: its row only warns. */
export function SurfaceThemeScreen({ group }: { group: SurfaceGroup }) {
  const [skin, change] = useSurfaceSkin();
  const { palette } = useTheme().tokens;
  // Groups without a border flag leave `edges` undefined, and the switch is then left out.
  const { name, title, parts, edges } = group;
  return (
    <SettingsFrame title={title}>
      <SurfacePreview group={name} />
      <ListPanel>
        {parts.map((row) => {
          // `poor` is split off to become the warning; the rest, the chosen code and the theme's
          // colour, goes to the row as it is. It is undefined for a readable or automatic colour,
          // and then no warning shows.
          const { poor, ...colours } = lookOfRow(palette, skin, row);
          return (
            <SwatchRow
              key={row.part}
              label={row.label}
              icon={row.icon}
              hint={row.hint}
              {...colours}
              warning={poor && ["Hard to read here ({0}:1)", poor]}
              onPick={(code) => change((now) => withSurface(now, row.part, code))}
            />
          );
        })}
        {edges && (
          <EditorSwitch
            icon="borderOuter"
            title="Border"
            subtitle={skin[edges] ? "On · the colour above" : "Off · no border"}
            value={skin[edges]}
            onChanged={(on) => change((now) => ({ ...now, [edges]: on }))}
            testId={`surface-edge-${name}`}
          />
        )}
      </ListPanel>
      <ResetButton
        label="Back to the theme's own"
        onPressed={() => change((now) => withoutGroup(now, group))}
        testId={`surface-reset-${name}`}
      />
    </SettingsFrame>
  );
}

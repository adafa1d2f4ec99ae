/*
 * Finds the icon for a region's money. The lists are kept by icon and turned around once, on
 * loading, into a map by region, which the lookup asks with a trimmed code in capitals.
 */
import type { IconName } from "./icon.tsx";

const regions = {
  currencyRupee: "IN PK LK NP MU SC",
  euro: `AT BE HR CY EE FI FR DE GR IE IT LV LT LU MT NL PT SK SI ES AD MC SM VA ME XK GF GP MQ YT RE BL MF PM AX`,
  currencyPound: "GB IM JE GG GI FK SH EG LB SY SS SD",
  currencyYen: "JP",
  currencyYuan: "CN",
  currencyRuble: "RU BY",
  currencyLira: "TR",
  currencyFranc: "CH LI",
  attachMoney: `US CA AU NZ SG HK TW MX AR CL CO UY DO CU BR EC SV PA PR JM TT BS BB BZ BM KY GY SR FJ LR NA BN ZW TL
    FM MH PW AS GU MP VI VG TC KI TV NR SB CK NU AG DM GD KN LC VC AI MS`,
} as const satisfies Partial<Record<IconName, string>>;

/**
 * Splits at runs of whitespace, as a list may go on after a line break. Of two entries for one
 * region, the later would win.
 */
const icons = new Map(
  (Object.keys(regions) as (keyof typeof regions)[]).flatMap((icon) =>
    regions[icon].split(/\s+/).map((region) => [region, icon] as const),
  ),
);

/** How money is drawn for people of a country. */
export function currencyIconForRegion(region = ""): IconName {
  return icons.get(region.trim().toUpperCase()) ?? "payments";
}

/** Line drawings on 64 by 52, by a prop's symbol. */
export const propDrawings: Record<string, string> = {
  box: 'M32 8l17 8v20l-17 8-17-8V16zM15 16l17 8 17-8M32 24v20',
  sphere: 'M14 26a18 18 0 1 0 36 0a18 18 0 1 0-36 0M14 26c4 9 32 9 36 0',
  cylinder: 'M18 14a14 6 0 1 0 28 0a14 6 0 1 0-28 0v24a14 6 0 0 0 28 0V14',
  wall: 'M10 11h44v30H10zM10 21h44M10 31h44M25 11v10M40 11v10M18 21v10M32 21v10M47 21v10M25 31v10M40 31v10',
  chair: 'M23 7h18v19H23zM23 26l-3 6h24l-3-6M21 32v13M43 32v13M26 32v8M38 32v8',
  table: 'M16 15h32l8 9H8zM12 24v17M52 24v17M19 24v10M45 24v10',
  sofa: 'M14 24v-7a4 4 0 0 1 4-4h28a4 4 0 0 1 4 4v7M8 27a4 4 0 0 1 8 0v3h32v-3a4 4 0 0 1 8 0v11H8zM13 38v4M51 38v4M32 13v17',
  door: 'M18 45V7h28v38h-5V12H23v33zM12 45h40',
  stairs: 'M11 43v-8h10v-8h10v-8h10v-8h12v32z',
  platform: 'M18 19h28l11 10v7H7v-7zM7 29h50',
}

/** The outlines of the sets, by their ids. */
export const setDrawings: Record<string, string> = {
  studio: 'M12 8h40v24H12zM20 32l-8 9v3h40v-3l-8-9M12 41h40',
  interview: 'M6 8h52v20M6 8v20M12 22v22M12 35h8v9M52 22v22M52 35h-8v9M24 31h16M27 31v13M37 31v13',
  living: 'M4 44V8h54v22M18 28v-8h28v8M14 28h36v7H14zM24 41h16M26 41v4M38 41v4',
  corridor: 'M6 6l19 13h14L58 6M6 46l19-13h14l19 13M25 19v14M39 19v14M15 12h34M15 12v28M49 12v28',
}

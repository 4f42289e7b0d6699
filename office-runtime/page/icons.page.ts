/** The icons that more than one editor shows. */
export const ICONS = {
  save: 'M3.5 2.5h7.5l2.5 2.5v7.5a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1v-9a1 1 0 0 1 1-1zM5 2.5v3h5v-3M5 13.5V9h6v4.5',
  undo: 'M5.5 3l-3 3 3 3M2.5 6H10a3.5 3.5 0 0 1 0 7H7',
  redo: 'M10.5 3l3 3-3 3M13.5 6H6a3.5 3.5 0 0 0 0 7h3',
  bold: 'M4.5 8h4a2.5 2.5 0 0 0 0-5h-4v10H9a2.5 2.5 0 0 0 0-5',
  italic: 'M7 3h5M4 13h5M9.5 3l-3 10',
  underline: 'M4.5 2.5V7a3.5 3.5 0 0 0 7 0V2.5M3.5 13.5h9',
  strike:
    'M2.5 8h11M11 4.8C10.6 3.6 9.5 3 8 3 6.2 3 5 3.9 5 5.2c0 .4.1.8.3 1.1M5 11c.3 1.3 1.4 2 3 2 1.9 0 3.1-.9 3.1-2.3 0-.3 0-.6-.2-.9',
  textColor: 'M4 11.5L8 2.5l4 9M5.4 8.5h5.2',
  fill: 'M6 1.5l5.5 5.5-4.5 4.5L2.5 7 7 2.5M2.5 7h9M13.3 9.5v1.5',
  alignLeft: 'M2.5 3.5h11M2.5 6.5h7M2.5 9.5h11M2.5 12.5h7',
  alignCenter: 'M2.5 3.5h11M4.5 6.5h7M2.5 9.5h11M4.5 12.5h7',
  alignRight: 'M2.5 3.5h11M6.5 6.5h7M2.5 9.5h11M6.5 12.5h7',
  justify: 'M2.5 3.5h11M2.5 6.5h11M2.5 9.5h11M2.5 12.5h11',
  bulletList: 'M6 4h7.5M6 8h7.5M6 12h7.5M2.8 4h.4M2.8 8h.4M2.8 12h.4',
  orderedList:
    'M7 4h6.5M7 8h6.5M7 12h6.5M2.5 3.2l1-.7v4M2.2 10.2c.4-1 2.3-.9 2.3.3 0 .9-2.3 2-2.3 3h2.4',
  addRow: 'M2.5 2.5h11v5h-11zM8 2.5v5M8 10v4M6 12h4',
  deleteRow: 'M2.5 2.5h11v5h-11zM8 2.5v5M6.3 10.3l3.4 3.4M9.7 10.3l-3.4 3.4',
  addColumn: 'M2.5 2.5h5v11h-5zM2.5 8h5M12 6v4M10 8h4',
  deleteColumn: 'M2.5 2.5h5v11h-5zM2.5 8h5M10.3 6.3l3.4 3.4M13.7 6.3l-3.4 3.4',
  remove: 'M3 4.5h10M6.5 4.5v-2h3v2M4.3 4.5l.6 9h6.2l.6-9M6.8 7v4M9.2 7v4',
  minus: 'M3.5 8h9',
  plus: 'M3.5 8h9M8 3.5v9',
  up: 'M4 10l4-4 4 4',
  down: 'M4 6l4 4 4-4',
}

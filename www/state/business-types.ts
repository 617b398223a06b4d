/** The trades of the first set-up. The frame shows a trade's translated name and takes the label when it has none. */
export const BUSINESS_TYPES = [
  {
    key: 'restaurant',
    label: 'Ristorante',
    icon: 'UtensilsCrossed',
    description: 'Servizio al tavolo, cucina, menù strutturato',
  },
  { key: 'pizzeria', label: 'Pizzeria', icon: 'Pizza', description: 'Tavoli + asporto + delivery' },
  {
    key: 'fast_food',
    label: 'Fast food',
    icon: 'Sandwich',
    description: 'Cassa rapida, asporto, ritiro al banco',
  },
  { key: 'bar', label: 'Bar / Caffetteria', icon: 'Coffee', description: 'Vendita rapida al banco' },
  { key: 'ice_cream', label: 'Gelateria', icon: 'IceCream', description: 'Vendita al peso, gusti rapidi' },
  { key: 'enoteca', label: 'Enoteca', icon: 'Wine', description: 'Listini, barcode, fidelity' },
  {
    key: 'bakery',
    label: 'Panetteria / Pasticceria',
    icon: 'Croissant',
    description: 'Vendita al peso + al pezzo',
  },
  {
    key: 'clothing',
    label: 'Abbigliamento',
    icon: 'Shirt',
    description: 'Barcode, taglie/colori, clienti, fidelity',
  },
  {
    key: 'beauty',
    label: 'Salone di bellezza / Estetista',
    icon: 'Scissors',
    description: 'Prenotazioni, anagrafica clienti, turni',
  },
  {
    key: 'grocery',
    label: 'Alimentari',
    icon: 'ShoppingCart',
    description: 'Barcode, bilancia, vendita rapida',
  },
  {
    key: 'electronics',
    label: 'Elettronica',
    icon: 'Laptop',
    description: 'Barcode, anagrafica, fatturazione',
  },
  { key: 'hardware', label: 'Ferramenta', icon: 'Wrench', description: 'Barcode, articoli al peso/pezzo' },
  { key: 'generic', label: 'Negozio generico', icon: 'Store', description: 'Vendita base con barcode' },
  { key: 'other', label: 'Altro', icon: 'Settings', description: 'Parti da zero, scegli tu i moduli' },
]

/** The modules that are on when a shop chooses its trade. */
export const BUSINESS_PRESETS: Record<string, string[]> = {
  restaurant: ['module.tables', 'module.kitchen', 'module.takeaway'],
  pizzeria: [
    'module.tables',
    'module.kitchen',
    'module.takeaway',
    'module.online_pickup',
    'module.delivery_integrations',
  ],
  fast_food: ['module.kitchen', 'module.takeaway', 'module.online_pickup', 'module.delivery_integrations'],
  bar: ['module.kitchen'],
  ice_cream: ['module.weighing', 'module.takeaway'],
  enoteca: ['module.barcode_scanner'],
  bakery: ['module.weighing', 'module.barcode_scanner', 'module.takeaway'],
  clothing: ['module.barcode_scanner', 'module.variants'],
  beauty: ['module.appointments'],
  grocery: ['module.barcode_scanner', 'module.weighing'],
  electronics: ['module.barcode_scanner'],
  hardware: ['module.barcode_scanner'],
  generic: ['module.barcode_scanner'],
  other: [],
}

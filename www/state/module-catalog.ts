/**
 * Lists the features that can be switched on for a shop, as a constant array of plain records.
 * Nothing here keeps which ones are on or checks a choice: an entry only carries its key, its
 * texts, an icon name and two flags. `implemented` is false for `module.online_pickup` and
 * `module.delivery_integrations`. `adminOnly` is set on the two fiscal packs and left out
 * elsewhere, so a missing value has to be read as false. The array is one shared, mutable object:
 * sorting it in place would reorder it for whoever else imports it, so copy it first.
 */
export interface Module {
  /**
   * Identifies the entry, and has to stay unique: a `find` by key stops at the first match, so a
   * second entry with the same key would never be reached that way. The type is a bare string,
   * which means the compiler notices neither a duplicate nor a typing error. The keys in the list
   * share the prefix `module.`, as in `module.kiosk`. Renaming one is more than a change of text,
   * since code or stored data that holds the old key no longer matches the entry, while a new
   * label leaves the key as it was.
   */
  key: string
  /**
   * Finished text and not a translation key, so its language doesn't follow that of the interface:
   * 'Asporto' is Italian, 'Promotions Avancées' is French. Labels tell entries apart where icons
   * don't, because `module.multi_register` and `module.kiosk` share 'MonitorSmartphone', and both
   * payment terminals share 'CreditCard'. The '(BETA)' of `module.payment_terminal` is part of
   * this text alone: its `implemented` is true like that of a finished module, so code that looks
   * at the flags can't see the difference.
   */
  label: string
  /** A name for the module icon. */
  icon: string
  /**
   * Some rules between modules stand only in this prose. `module.suite_service` says that it needs
   * the kitchen module, and the Italian and Belgian fiscal packs say that they exclude each other,
   * but `Module` has no field for either, so a program can't read these rules from the list. When
   * such a rule changes, the sentence has to be changed by hand. Mind the quotes too: the texts in
   * single quotes write the apostrophe as ’, while the fiscal ones use a straight one and
   * therefore stand in double quotes.
   */
  description: string
  /** False: offered as a preview that can already be switched on. */
  implemented: boolean
  /** Only the maker's administration switches it on. */
  adminOnly?: boolean
}

/** The modules that a shop can choose. Their texts are shown as they stand. */
export const MODULES: Module[] = [
  {
    key: 'module.tables',
    label: 'Mappa Sala / Tavoli',
    icon: 'Armchair',
    description: 'Apertura tavoli, mappa sala, comande per coperto',
    implemented: true,
  },
  {
    key: 'module.kitchen',
    label: 'KDS Cucina / Bar',
    icon: 'ChefHat',
    description: 'Schermo cucina con filtro stazione (cucina/bar) — invia gli ordini in cucina con un tap',
    implemented: true,
  },
  {
    key: 'module.suite_service',
    label: 'Servizio a portate (suite)',
    icon: 'Soup',
    description:
      'Scaglionamento corsi (antipasti → primi → secondi → dolci). Richiede modulo Cucina. Solo per ristoranti con servizio strutturato',
    implemented: true,
  },
  {
    key: 'module.takeaway',
    label: 'Asporto',
    icon: 'ShoppingBag',
    description: 'Ordini d’asporto con anagrafica cliente e orario ritiro',
    implemented: true,
  },
  {
    key: 'module.appointments',
    label: 'Prenotazioni / Calendario',
    icon: 'CalendarDays',
    description: 'Calendario appuntamenti (giorno/settimana) + servizi + booking online via QR su LAN',
    implemented: true,
  },
  {
    key: 'module.online_pickup',
    label: 'Ritiro ordini online',
    icon: 'PackageCheck',
    description: 'Cliente ordina da QR/menu online, ritira al banco',
    implemented: false,
  },
  {
    key: 'module.delivery_integrations',
    label: 'Deliveroo / Uber Eats / Just Eat',
    icon: 'Bike',
    description: 'Integrazione ordini dalle piattaforme delivery',
    implemented: false,
  },
  {
    key: 'module.barcode_scanner',
    label: 'Lettore barcode',
    icon: 'Barcode',
    description: 'Input rapido prodotti via barcode/EAN (input HID o tastiera veloce)',
    implemented: true,
  },
  {
    key: 'module.weighing',
    label: 'Vendita al peso',
    icon: 'Scale',
    description: 'Prezzo per kg/g/hg + input peso al POS con calcolo automatico',
    implemented: true,
  },
  {
    key: 'module.loyalty',
    label: 'Fidélité',
    icon: 'Star',
    description:
      'Programme complet : points, carte client avec code-barres, cashback en euros, deals (points convertis en remise ou article offert), historique des mouvements, et API ZoltWallet pour piloter les cartes.',
    implemented: true,
  },
  {
    key: 'module.customer_db',
    label: 'Anagrafica clienti',
    icon: 'Users',
    description: 'Database clienti, storico acquisti, preferenze',
    implemented: true,
  },
  {
    key: 'module.multi_register',
    label: 'Multi-cassa',
    icon: 'MonitorSmartphone',
    description:
      'Più postazioni cassa sincronizzate sullo stesso punto vendita (occupazione tavoli in tempo reale tra casse)',
    implemented: true,
  },
  {
    key: 'module.pricelists',
    label: 'Listini multipli',
    icon: 'Tags',
    description: 'Prezzi differenti per sala/asporto/delivery/clienti',
    implemented: true,
  },
  {
    key: 'module.staff_shifts',
    label: 'Pointeuse / Turni',
    icon: 'Clock',
    description: 'Timbratura entrata/uscita, riepiloghi ore lavorate per giorno/settimana/mese',
    implemented: true,
  },
  {
    key: 'module.variants',
    label: 'Varianti prodotto',
    icon: 'Palette',
    description: 'Taglie/colori/formati per stesso articolo con modificatore di prezzo + picker al POS',
    implemented: true,
  },
  {
    key: 'module.gift_cards',
    label: 'Gift card',
    icon: 'Gift',
    description: 'Emissione + riscatto buoni regalo (codice univoco + saldo residuo)',
    implemented: true,
  },
  {
    key: 'module.combos',
    label: 'Menu / Combo',
    icon: 'Layers',
    description: 'Menu fissi venduti come una sola riga (es. "Menu pranzo" a prezzo unico)',
    implemented: true,
  },
  {
    key: 'module.self_order',
    label: 'Self Order (QR tavolo)',
    icon: 'QrCode',
    description: 'Il cliente ordina dal QR del suo tavolo; la cassa valida prima dell’invio in cucina',
    implemented: true,
  },
  {
    key: 'module.kiosk',
    label: 'Kiosk',
    icon: 'MonitorSmartphone',
    description:
      'Bornes de commande ZoltPOS Kiosk : commandes payées par carte, reprises en caisse (cuisine + ticket)',
    implemented: true,
  },
  {
    key: 'module.phone_order',
    label: 'Phone Order Link',
    icon: 'Smartphone',
    description: 'Cameriere prende ordini su telefono via app dedicata (LAN, scan QR cassa)',
    implemented: true,
  },
  {
    key: 'module.promotions_advanced',
    label: 'Promotions Avancées',
    icon: 'Tag',
    description:
      'Promotions multi-types (%, €, X+X gratuit, prix seuil) + coupons à code avec conditions panier',
    implemented: true,
  },
  {
    key: 'module.zoltbook',
    label: 'ZoltBook',
    icon: 'BookOpen',
    description: 'Réservations & planning ZoltBook : login/signup + sync plan de salle bidirectionnel',
    implemented: true,
  },
  {
    key: 'module.payment_terminal',
    label: 'Terminal de paiement (TPE) (BETA)',
    icon: 'CreditCard',
    description:
      'EN BETA — non certifié. Communication caisse ↔ TPE par protocole CTEP / Caisse-AP (Concert) sur IP. Simulateur 100% OK ; sur TPE réel le code résultat est à caler au banc selon le terminal (Ingenico/Nepting).',
    implemented: true,
  },
  {
    key: 'module.viva_terminal',
    label: 'Viva TPE',
    icon: 'CreditCard',
    description:
      'Le montant part vers le terminal Viva et le résultat du paiement revient à la caisse, par le réseau local.',
    implemented: true,
  },
  {
    key: 'module.advanced_stock',
    label: 'Gestion de stock avancé',
    icon: 'Package',
    description:
      'Inventaire professionnel tenu dans un back-office de stock externe : références, mouvements, ventes tracées par caisse, caissier et ticket, problèmes, retours, alertes de stock bas. Se gère depuis le back-office.',
    implemented: true,
  },
  {
    key: 'module.design',
    label: 'Design Studio',
    icon: 'Brush',
    description:
      'Éditeur de modèles (promotions, cartes de fidélité, étiquettes) avec variables, images et formes. Réservé aux magasins tenant ; synchronisé aux sous-magasins.',
    implemented: true,
  },
  {
    key: 'module.retail_ui',
    label: 'Retail UI (Magasin)',
    icon: 'LayoutGrid',
    description:
      'Interface caisse « supermarché » : panier plein écran à gauche, grille de rayons/catégories à droite (cartes produit), thèmes ZoltPOS Original / Windows Classic. Masque la bande resto (salle/cuisine/asporto). Idéal mini-market, market, magasin.',
    implemented: true,
  },
  {
    key: 'module.fiscal_it',
    label: 'Fiscalità italiana (RT)',
    icon: 'Landmark',
    description:
      "Pacchetto fiscale Italia: Registratore Telematico (documento commerciale, chiusura Z, resi/annulli) e FatturaPA. Attivazione riservata all'amministratore ZoltPOS — esclusivo con la fiscalità belga.",
    implemented: true,
    adminOnly: true,
  },
  {
    key: 'module.fiscal_be',
    label: 'Fiscalité belge (FDM)',
    icon: 'ShieldCheck',
    description:
      "Pack fiscal Belgique : signature FDM (SCE/GKS), ticket fiscal avec QR de vérification, compteur d'événements POS. Activation réservée à l'administrateur ZoltPOS — exclusif avec la fiscalité italienne.",
    implemented: true,
    adminOnly: true,
  },
]

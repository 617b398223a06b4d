// What the demo shop sells. Names stand in Italian, English, French and Dutch; one name alone serves all four.

type Names = readonly [it: string, en?: string, fr?: string, nl?: string]

/**
 * A heading of the menu. Its id is also the key under which ARTICLES holds what belongs to it, so
 * a new or renamed category has to be changed in both places.
 */
interface MenuCategory {
  id: string
  names: Names
  /**
   * Hex notation with a leading hash; no two categories share a colour.
   */
  color: string
  /**
   * The name of a picture, not the picture itself. As a plain string it is not checked, so a
   * misspelt name still compiles.
   */
  icon: string
  /**
   * Holds for the whole category: Article has no such field, so a single dish cannot go elsewhere.
   * The five categories of food name the kitchen, the five of drinks the bar.
   */
  printer_target: 'kitchen' | 'bar'
}

/**
 * The array fixes the order of the categories, food before drinks.
 */
export const CATEGORIES: MenuCategory[] = [
  {
    id: 'pizze',
    names: ['Pizze', 'Pizzas', 'Pizzas', "Pizza's"],
    color: '#DC2626',
    icon: 'pizza',
    printer_target: 'kitchen',
  },
  {
    id: 'speciali',
    names: ['Pizze speciali', 'Special pizzas', 'Pizzas spéciales', "Speciale pizza's"],
    color: '#B45309',
    icon: 'chef',
    printer_target: 'kitchen',
  },
  {
    id: 'antipasti',
    names: ['Antipasti', 'Starters', 'Entrées', 'Voorgerechten'],
    color: '#65A30D',
    icon: 'starter',
    printer_target: 'kitchen',
  },
  {
    id: 'insalate',
    names: ['Insalate', 'Salads', 'Salades', 'Salades'],
    color: '#16A34A',
    icon: 'salad',
    printer_target: 'kitchen',
  },
  {
    id: 'dolci',
    names: ['Dolci', 'Desserts', 'Desserts', 'Desserts'],
    color: '#DB2777',
    icon: 'tiramisu',
    printer_target: 'kitchen',
  },
  {
    id: 'caffetteria',
    names: ['Caffetteria', 'Coffee and tea', 'Cafés et thés', 'Koffie en thee'],
    color: '#92400E',
    icon: 'coffee',
    printer_target: 'bar',
  },
  {
    id: 'bibite',
    names: ['Bibite', 'Soft drinks', 'Boissons', 'Frisdranken'],
    color: '#0284C7',
    icon: 'soda',
    printer_target: 'bar',
  },
  {
    id: 'birre',
    names: ['Birre', 'Beers', 'Bières', 'Bieren'],
    color: '#CA8A04',
    icon: 'beer',
    printer_target: 'bar',
  },
  {
    id: 'vini',
    names: ['Vini', 'Wines', 'Vins', 'Wijnen'],
    color: '#9F1239',
    icon: 'wine_glass',
    printer_target: 'bar',
  },
  {
    id: 'aperitivi',
    names: ['Aperitivi', 'Aperitifs', 'Apéritifs', 'Aperitieven'],
    color: '#EA580C',
    icon: 'aperitif',
    printer_target: 'bar',
  },
]

/**
 * One thing on sale. Which optional fields are set depends on the helper that builds it: pizza
 * fills them all, food leaves out sizes and notes, drink knows only sizes, and beer and wine add
 * allergens to that.
 */
export interface Article {
  /**
   * Distinct over all categories, not just within one: the coffee is 'americano', the cocktail
   * 'americano-cocktail'. A new article must keep to that if it is to be found by id alone.
   */
  id: string
  /**
   * A decimal amount, not a count of cents: 6.5 is six and a half.
   */
  price: number
  /**
   * Only the name is translated. Ingredients, allergens, size labels and notes are plain text in
   * one form.
   */
  names: Names
  /** For food. */
  ingredients?: string
  /**
   * One text with commas, not a list. Food without allergens has an empty text here, while a plain
   * drink has no value at all, so a reader has to cope with both.
   */
  allergens?: string
  /** Sizes with their price; the first is the article's own. */
  sizes?: Record<string, number>
  /**
   * Ready-made remarks to choose from; among the helpers only pizza sets them.
   */
  notes?: string[]
}

/**
 * The allergens are spelt once, here, so that the same one reads alike on every article. The words
 * go into the allergens text unchanged, so altering one alters what each article with it shows.
 */
const GLUTEN = 'glutine'
const MILK = 'latte'
const FISH = 'pesce'
const EGG = 'uova'
const NUTS = 'frutta a guscio'
const SULPHITES = 'solfiti'
/**
 * Every pizza refers to this one array. Changing it through one article would change it for all of
 * them.
 */
const PIZZA_NOTES = ['ben cotta', 'senza cipolla', 'tagliata a spicchi', 'senza lattosio']

/**
 * Works out the sizes and allergens of a pizza from its base price and one optional extra
 * allergen. Margherita at 7.5 gets Normale 7.5, Maxi 11.5 and Senza glutine 9.5. Gluten and milk
 * are put on each pizza and the extra one follows, so Napoli reads 'glutine, latte, pesce'. The
 * filter drops the empty default, which would otherwise leave a trailing comma on Margherita. The
 * id gets the prefix 'pizza-', so callers pass the bare word.
 */
const pizza = (id: string, price: number, name: string, topping: string, allergens = ''): Article => ({
  id: `pizza-${id}`,
  price,
  names: [name],
  ingredients: topping,
  allergens: [GLUTEN, MILK, allergens].filter(Boolean).join(', '),
  sizes: { Normale: price, Maxi: price + 4, 'Senza glutine': price + 2 },
  notes: PIZZA_NOTES,
})

/**
 * Allergens come last as loose arguments, so a dish without them, such as the fries, just ends
 * after its ingredients. They are joined in the order given: the rice croquette reads 'glutine,
 * latte, uova'.
 */
const food = (
  id: string,
  price: number,
  names: Names,
  ingredients: string,
  ...allergens: string[]
): Article => ({
  id,
  price,
  names,
  ingredients,
  allergens: allergens.join(', '),
})

/**
 * Nothing ties the price to the sizes here, so the caller has to repeat it as the first size:
 * still water costs 2.5 and lists '0,75 l' at 2.5 before '0,5 l' at 1.5. The order relies on
 * labels that are not bare whole numbers, because JavaScript moves such keys to the front of an
 * object. Without sizes the field is undefined, and JSON leaves it out.
 */
const drink = (id: string, price: number, names: Names, sizes?: Record<string, number>): Article => ({
  id,
  price,
  names,
  sizes,
})

/**
 * The given price is for the small glass and the medium one costs 2 more, so a red ale at 4 is 6
 * in the larger size. Both labels are fixed; a beer sold in one size is built with drink instead
 * and gets its gluten by hand, as the alcohol-free one does.
 */
const beer = (id: string, price: number, names: Names): Article => ({
  ...drink(id, price, names, { 'Piccola 0,2 l': price, 'Media 0,4 l': price + 2 }),
  allergens: GLUTEN,
})

/**
 * The glass sets the article's own price and the bottle is only a size: Sangiovese is 5, or 22 by
 * the bottle. Both prices are plain numbers side by side, so swapping them compiles and makes the
 * bottle the standard.
 */
const wine = (id: string, glass: number, bottle: number, names: Names): Article => ({
  ...drink(id, glass, names, { Calice: glass, Bottiglia: bottle }),
  allergens: SULPHITES,
})

/**
 * The articles by category id, each list in menu order. Any string passes as a key, so the
 * compiler does not notice one that matches no category. The lists are built once, when the module
 * loads, and everyone who imports them gets the same objects; whoever wants to alter an article
 * for one shop should copy it first.
 */
export const ARTICLES: Record<string, Article[]> = {
  pizze: [
    pizza('marinara', 6.5, 'Marinara', 'pomodoro, aglio, origano'),
    pizza('margherita', 7.5, 'Margherita', 'pomodoro, mozzarella, basilico'),
    pizza('napoli', 8.5, 'Napoli', 'pomodoro, mozzarella, acciughe, capperi', FISH),
    pizza('diavola', 9, 'Diavola', 'pomodoro, mozzarella, salame piccante'),
    pizza(
      'prosciutto-funghi',
      9.5,
      'Prosciutto e funghi',
      'pomodoro, mozzarella, prosciutto cotto, champignon',
    ),
    pizza(
      'quattro-stagioni',
      10,
      'Quattro stagioni',
      'pomodoro, mozzarella, carciofi, olive, prosciutto, funghi',
    ),
    pizza('quattro-formaggi', 10, 'Quattro formaggi', 'mozzarella, gorgonzola, fontina, grana'),
    pizza('capricciosa', 10, 'Capricciosa', 'pomodoro, mozzarella, prosciutto, carciofi, olive'),
    pizza('tonno-cipolla', 9.5, 'Tonno e cipolla', 'pomodoro, mozzarella, tonno, cipolla rossa', FISH),
    pizza('vegetariana', 9.5, 'Vegetariana', 'pomodoro, mozzarella, melanzane, zucchine, peperoni'),
  ],
  speciali: [
    pizza('bufala', 11.5, 'Bufala e pomodorini', 'mozzarella di bufala, pomodorini, basilico'),
    pizza('bresaola', 13, 'Bresaola e rucola', 'mozzarella, bresaola, rucola, scaglie di grana'),
    pizza('tartufo', 14.5, 'Tartufata', 'mozzarella, crema di tartufo, funghi porcini'),
    pizza('mortadella', 13, 'Mortadella e pistacchio', 'mozzarella, mortadella, burrata, granella', NUTS),
    pizza('salsiccia', 11, 'Salsiccia e friarielli', 'provola, salsiccia, friarielli'),
    pizza('calzone', 10.5, 'Calzone', 'pomodoro, mozzarella, prosciutto cotto, ricotta'),
  ],
  antipasti: [
    food(
      'bruschetta',
      5.5,
      ['Bruschetta al pomodoro', 'Tomato bruschetta', 'Bruschetta à la tomate', 'Bruschetta met tomaat'],
      'pane, pomodoro, basilico',
      GLUTEN,
    ),
    food(
      'olive-ascolane',
      6.5,
      ['Olive ascolane', 'Stuffed fried olives', 'Olives farcies frites', 'Gevulde gefrituurde olijven'],
      'olive, carne, pangrattato',
      GLUTEN,
      EGG,
    ),
    food(
      'tagliere',
      14,
      ['Tagliere misto', 'Cold cuts and cheese', 'Planche mixte', 'Gemengde plank'],
      'salumi, formaggi, miele',
      MILK,
      NUTS,
    ),
    food(
      'caprese',
      9,
      ['Caprese', 'Caprese', 'Caprese', 'Caprese'],
      'mozzarella di bufala, pomodoro, basilico',
      MILK,
    ),
    food('patatine', 4.5, ['Patatine fritte', 'French fries', 'Frites', 'Frieten'], 'patate, olio di semi'),
    food(
      'suppli',
      3,
      ['Supplì', 'Rice croquette', 'Croquette de riz', 'Rijstkroket'],
      'riso, ragù, mozzarella',
      GLUTEN,
      MILK,
      EGG,
    ),
  ],
  insalate: [
    food(
      'insalata-mista',
      5,
      ['Insalata mista', 'Mixed salad', 'Salade mixte', 'Gemengde salade'],
      'lattuga, pomodoro, carote',
    ),
    food(
      'insalata-pollo',
      11,
      ['Insalata di pollo', 'Chicken salad', 'Salade de poulet', 'Salade met kip'],
      'lattuga, pollo, grana, crostini',
      GLUTEN,
      MILK,
      EGG,
    ),
    food(
      'insalata-tonno',
      10.5,
      ['Insalata di tonno', 'Tuna salad', 'Salade de thon', 'Salade met tonijn'],
      'lattuga, tonno, uova, olive',
      FISH,
      EGG,
    ),
    food(
      'insalata-burrata',
      12.5,
      [
        'Burrata e pomodorini',
        'Burrata and cherry tomatoes',
        'Burrata et tomates cerises',
        'Burrata met kerstomaten',
      ],
      'burrata, pomodorini, rucola',
      MILK,
    ),
  ],
  dolci: [
    food(
      'tiramisu',
      5.5,
      ['Tiramisù', 'Tiramisu', 'Tiramisu', 'Tiramisu'],
      'mascarpone, savoiardi, caffè, cacao',
      GLUTEN,
      MILK,
      EGG,
    ),
    food(
      'panna-cotta',
      5,
      [
        'Panna cotta ai frutti di bosco',
        'Panna cotta with berries',
        'Panna cotta aux fruits rouges',
        'Panna cotta met bosvruchten',
      ],
      'panna, frutti di bosco',
      MILK,
    ),
    food(
      'cannolo',
      4,
      ['Cannolo siciliano', 'Sicilian cannolo', 'Cannolo sicilien', 'Siciliaanse cannolo'],
      'ricotta, cialda, pistacchio',
      GLUTEN,
      MILK,
      NUTS,
    ),
    food(
      'tartufo-nero',
      5,
      ['Tartufo al cioccolato', 'Chocolate truffle ice', 'Truffe glacée au chocolat', 'Chocoladetruffelijs'],
      'gelato, cacao',
      MILK,
      EGG,
    ),
    food(
      'sorbetto',
      3.5,
      ['Sorbetto al limone', 'Lemon sorbet', 'Sorbet au citron', 'Citroensorbet'],
      'limone, zucchero, acqua',
    ),
  ],
  caffetteria: [
    drink('espresso', 1.3, ['Espresso', 'Espresso', 'Expresso', 'Espresso']),
    drink('macchiato', 1.4, ['Caffè macchiato', 'Macchiato', 'Café noisette', 'Espresso macchiato']),
    drink('cappuccino', 1.8, ['Cappuccino']),
    drink('americano', 1.6, ['Caffè americano', 'Black coffee', 'Café allongé', 'Zwarte koffie']),
    drink('te', 2.2, ['Tè', 'Tea', 'Thé', 'Thee'], { Nero: 2.2, Verde: 2.2, Camomilla: 2 }),
    drink('cioccolata', 3.5, ['Cioccolata calda', 'Hot chocolate', 'Chocolat chaud', 'Warme chocolademelk']),
  ],
  bibite: [
    drink('acqua-naturale', 2.5, ['Acqua naturale', 'Still water', 'Eau plate', 'Plat water'], {
      '0,75 l': 2.5,
      '0,5 l': 1.5,
    }),
    drink(
      'acqua-frizzante',
      2.5,
      ['Acqua frizzante', 'Sparkling water', 'Eau pétillante', 'Bruisend water'],
      { '0,75 l': 2.5, '0,5 l': 1.5 },
    ),
    drink('cola', 3, ['Cola', 'Cola', 'Cola', 'Cola'], { 'Alla spina 0,4 l': 3, 'Lattina 0,33 l': 2.8 }),
    drink('aranciata', 3, ['Aranciata', 'Orangeade', 'Orangeade', 'Sinaasappellimonade']),
    drink('chinotto', 3, ['Chinotto']),
    drink('te-freddo', 3, ['Tè freddo', 'Iced tea', 'Thé glacé', 'IJsthee'], { Limone: 3, Pesca: 3 }),
    drink('succo', 2.8, ['Succo di frutta', 'Fruit juice', 'Jus de fruits', 'Vruchtensap'], {
      Pera: 2.8,
      Pesca: 2.8,
      Ananas: 2.8,
    }),
  ],
  birre: [
    beer('birra-chiara', 3.5, [
      'Birra chiara alla spina',
      'Lager on tap',
      'Blonde à la pression',
      'Blond van het vat',
    ]),
    beer('birra-rossa', 4, [
      'Birra rossa alla spina',
      'Red ale on tap',
      'Rousse à la pression',
      'Rood bier van het vat',
    ]),
    beer('birra-weiss', 4, ['Birra di frumento', 'Wheat beer', 'Bière de blé', 'Tarwebier']),
    {
      ...drink('birra-analcolica', 3.5, [
        'Birra analcolica',
        'Alcohol-free beer',
        'Bière sans alcool',
        'Alcoholvrij bier',
      ]),
      allergens: GLUTEN,
    },
  ],
  vini: [
    wine('vino-casa-rosso', 3.5, 14, [
      'Rosso della casa',
      'House red',
      'Rouge de la maison',
      'Rode huiswijn',
    ]),
    wine('vino-casa-bianco', 3.5, 14, [
      'Bianco della casa',
      'House white',
      'Blanc de la maison',
      'Witte huiswijn',
    ]),
    wine('sangiovese', 5, 22, ['Sangiovese']),
    wine('vermentino', 5, 22, ['Vermentino']),
    wine('prosecco', 5, 24, ['Prosecco']),
  ],
  aperitivi: [
    drink('spritz', 6, ['Spritz'], { Classico: 6, Bitter: 6, Limone: 6.5 }),
    drink('negroni', 8, ['Negroni']),
    drink('americano-cocktail', 7, [
      'Americano',
      'Americano cocktail',
      'Americano cocktail',
      'Americano-cocktail',
    ]),
    drink('gin-tonic', 8, ['Gin tonic', 'Gin and tonic', 'Gin tonic', 'Gin-tonic']),
    drink('analcolico', 5, [
      'Aperitivo analcolico',
      'Alcohol-free aperitif',
      'Apéritif sans alcool',
      'Alcoholvrij aperitief',
    ]),
    drink('limoncello', 4, ['Limoncello']),
    drink('amaro', 4, ['Amaro', 'Herbal liqueur', 'Liqueur amère', 'Kruidenlikeur']),
  ],
}

/** What goes on top of a pizza, with its price. */
export const ADDITIONS: [id: string, name: string, price: number][] = [
  ['extra-bufala', 'Mozzarella di bufala', 2.5],
  ['extra-crudo', 'Prosciutto crudo', 2.5],
  ['extra-funghi', 'Funghi', 1.5],
  ['extra-olive', 'Olive', 1],
  ['extra-uovo', 'Uovo', 1],
  ['extra-rucola', 'Rucola', 1],
]

/**
 * Gives the names as JSON text, not as an object, so a reader has to parse it. A language that is
 * missing falls back to the Italian name: 'Prosecco' alone yields the same word under it, en, fr
 * and nl. The fallback works for absent entries only; an empty text would be kept as it is. To
 * leave out French but give Dutch, undefined must hold the place, since languages are told apart
 * by position.
 */
export const translations = ([it, en = it, fr = it, nl = it]: Names) => JSON.stringify({ it, en, fr, nl })

/** What the customers of one country have in common. */
export interface Market {
  /**
   * The ISO code of two letters. Each country stands in `markets` once, so the code is enough to
   * tell a market.
   */
  country: string
  /**
   * With its plus sign, and so a text. It doesn't tell the country: US and CA share "+1".
   */
  callingCode: string
  /**
   * The ISO code of the currency that goes with the market, which needn't be the country's own:
   * PL, DK and NO have EUR here, MX, KR and AE have USD. It therefore can't be worked out from the
   * country and has to be given for each one.
   */
  currency: string
  /**
   * A UN/LOCODE: two letters for the country of the port and three for the place. The first two
   * needn't be those of the market, since countries without a coast use a port abroad: AT and CZ
   * have DEHAM, CH has NLRTM. Don't take the country from here.
   */
  port: string
  /** How companies there end their names. */
  companyForms: string[]
  /**
   * Has at least one city, and for SG no more than that, so nothing should count on two different
   * ones.
   */
  cities: string[]
  /**
   * Which list of names people there get. The type follows the keys of `personNames`, so a
   * misspelt one doesn't compile, and a new list can be used as soon as it has its key. Several
   * countries share a list: "german" also serves NL, AT and CH, and "romance" serves GR. That the
   * constant stands further down does no harm, since only its type is used here.
   */
  names: keyof typeof personNames
  /** The departments of the company that sell there. */
  departmentId: number
}

/**
 * First and last names are separate lists, so that they can be combined freely: 12 by 12 English
 * ones make 144 people, 10 by 9 African ones make 90. The lists differ in length, so an index must
 * be taken from the length of the list at hand. The texts are split at single spaces: a name can't
 * contain one, and two in a row would make an empty name.
 */
export const personNames = {
  english: {
    first: 'James Oliver Emma Grace Daniel Sarah Thomas Lucy Michael Hannah Peter Alice'.split(' '),
    last: 'Harper Collins Bennett Walsh Turner Brooks Mason Hughes Parker Reed Foster Shaw'.split(
      ' ',
    ),
  },
  german: {
    first: 'Lukas Anna Felix Katrin Jonas Julia Markus Petra Stefan Lena Tobias Sabine'.split(' '),
    last: 'Becker Hoffmann Krüger Vogel Lindner Brandt Schuster Keller Winkler Engel'.split(' '),
  },
  romance: {
    first: 'Marco Elena Pablo Lucía Pierre Camille João Sofia Antonio Claire Diego Giulia'.split(
      ' ',
    ),
    last: 'Moreau Conti Navarro Ferreira Girard Romano Vidal Costa Lambert Marino Ortega'.split(
      ' ',
    ),
  },
  nordic: {
    first: 'Erik Ingrid Lars Astrid Mikkel Freja Henrik Sanna Johan Elin Anders Maja'.split(' '),
    last: 'Lindqvist Berg Nygaard Holm Virtanen Dahl Sørensen Ekström Lund Haugen'.split(' '),
  },
  slavic: {
    first: 'Piotr Katarzyna Marek Jana Tomasz Ivana Andrej Zuzana Pavel Magda Nikola'.split(' '),
    last: 'Nowak Kowalczyk Dvořák Horák Zieliński Marković Novotný Wójcik Petrov'.split(' '),
  },
  arabic: {
    first: 'Omar Layla Khalid Nour Hassan Mariam Yusuf Salma Tariq Huda Karim Rania'.split(' '),
    last: 'Haddad Mansour Farouk Nasser Saleh Aziz Khoury Rahman Darwish Qasim'.split(' '),
  },
  asian: {
    first: 'Kenji Mei Arjun Siti Minh Aiko Rahul Ploy Hiro Priya Wei Dewi'.split(' '),
    last: 'Tanaka Kim Sharma Tan Nguyen Sato Lim Patel Wijaya Santos Park Mori'.split(' '),
  },
  african: {
    first: 'Kwame Amina Chidi Zanele Jabari Wanjiru Thabo Ngozi Kofi Naledi'.split(' '),
    last: 'Okafor Mwangi Dlamini Mensah Botha Abebe Otieno Adeyemi Nkosi'.split(' '),
  },
}

/**
 * Makes a market from one row of the table below. All but the first argument are texts, and the
 * compiler won't notice if country, calling code, currency and port change places, so keep to
 * their order. Company forms are separated by "; " because they may contain commas themselves:
 * "K.K.; Co., Ltd." becomes "K.K." and "Co., Ltd.". Cities are separated by ", ", so "Bangkok,
 * Chiang Mai" gives two. The space belongs to both separators; without it, two entries would stay
 * one.
 */
const market = (
  departmentId: number,
  names: Market['names'],
  country: string,
  callingCode: string,
  currency: string,
  port: string,
  companyForms: string,
  cities: string,
): Market => ({
  country,
  callingCode,
  currency,
  port,
  companyForms: companyForms.split('; '),
  cities: cities.split(', '),
  names,
  departmentId,
})

/** In the order of their share of the business. */
export const markets: Market[] = [
  market(5, 'english', 'US', '+1', 'USD', 'USLAX', 'Inc.; LLC; Corp.', 'Portland, Dallas, Chicago'),
  market(4, 'german', 'DE', '+49', 'EUR', 'DEHAM', 'GmbH; GmbH & Co. KG; AG', 'Hamburg, Köln'),
  market(4, 'english', 'GB', '+44', 'GBP', 'GBFXT', 'Ltd; PLC', 'Leeds, Bristol, Manchester'),
  market(4, 'romance', 'FR', '+33', 'EUR', 'FRLEH', 'SARL; SAS', 'Lyon, Nantes, Lille, Toulouse'),
  market(4, 'german', 'NL', '+31', 'EUR', 'NLRTM', 'B.V.', 'Rotterdam, Utrecht, Eindhoven, Zwolle'),
  market(6, 'english', 'AU', '+61', 'AUD', 'AUSYD', 'Pty Ltd', 'Sydney, Melbourne, Brisbane'),
  market(5, 'english', 'CA', '+1', 'CAD', 'CAVAN', 'Inc.; Ltd.', 'Toronto, Vancouver, Calgary'),
  market(4, 'romance', 'ES', '+34', 'EUR', 'ESVLC', 'S.L.; S.A.', 'Valencia, Zaragoza, Bilbao'),
  market(4, 'romance', 'IT', '+39', 'EUR', 'ITGOA', 'S.r.l.; S.p.A.', 'Milano, Torino, Bologna'),
  market(4, 'slavic', 'PL', '+48', 'EUR', 'PLGDN', 'Sp. z o.o.', 'Poznań, Gdańsk, Kraków, Łódź'),
  market(4, 'nordic', 'SE', '+46', 'SEK', 'SEGOT', 'AB', 'Göteborg, Malmö, Uppsala'),
  market(4, 'nordic', 'DK', '+45', 'EUR', 'DKAAR', 'A/S; ApS', 'Aarhus, Odense, Aalborg'),
  market(4, 'nordic', 'NO', '+47', 'EUR', 'NOOSL', 'AS', 'Oslo, Bergen, Trondheim'),
  market(4, 'nordic', 'FI', '+358', 'EUR', 'FIHEL', 'Oy', 'Helsinki, Tampere, Turku'),
  market(4, 'german', 'AT', '+43', 'EUR', 'DEHAM', 'GmbH', 'Wien, Graz, Linz'),
  market(4, 'german', 'CH', '+41', 'CHF', 'NLRTM', 'AG; GmbH', 'Zürich, Basel, Luzern'),
  market(4, 'romance', 'BE', '+32', 'EUR', 'BEANR', 'BV; NV', 'Antwerpen, Gent, Liège'),
  market(4, 'romance', 'PT', '+351', 'EUR', 'PTLIS', 'Lda.', 'Porto, Braga, Lisboa'),
  market(4, 'slavic', 'CZ', '+420', 'EUR', 'DEHAM', 's.r.o.', 'Brno, Praha, Plzeň'),
  market(4, 'english', 'IE', '+353', 'EUR', 'IEDUB', 'Ltd', 'Dublin, Cork, Galway'),
  market(4, 'romance', 'GR', '+30', 'EUR', 'GRPIR', 'S.A.', 'Athina, Thessaloniki, Patra'),
  market(5, 'romance', 'MX', '+52', 'USD', 'MXZLO', 'S.A. de C.V.', 'Monterrey, Guadalajara'),
  market(5, 'romance', 'BR', '+55', 'USD', 'BRSSZ', 'Ltda.; S.A.', 'São Paulo, Curitiba, Campinas'),
  market(5, 'romance', 'CL', '+56', 'USD', 'CLSAI', 'SpA; Ltda.', 'Santiago, Concepción'),
  market(5, 'romance', 'AR', '+54', 'USD', 'ARBUE', 'S.A.; S.R.L.', 'Buenos Aires, Rosario'),
  market(5, 'romance', 'PE', '+51', 'USD', 'PECLL', 'S.A.C.', 'Lima, Arequipa'),
  market(5, 'romance', 'CO', '+57', 'USD', 'COCTG', 'S.A.S.', 'Bogotá, Medellín, Cali'),
  market(6, 'asian', 'JP', '+81', 'JPY', 'JPYOK', 'K.K.; Co., Ltd.', 'Osaka, Yokohama, Nagoya'),
  market(6, 'asian', 'KR', '+82', 'USD', 'KRPUS', 'Co., Ltd.', 'Seoul, Busan, Daegu'),
  market(6, 'asian', 'IN', '+91', 'USD', 'INNSA', 'Pvt. Ltd.', 'Mumbai, Pune, Jaipur'),
  market(6, 'asian', 'SG', '+65', 'SGD', 'SGSIN', 'Pte. Ltd.', 'Singapore'),
  market(6, 'asian', 'MY', '+60', 'USD', 'MYPKG', 'Sdn. Bhd.', 'Penang, Johor Bahru, Ipoh'),
  market(6, 'asian', 'TH', '+66', 'USD', 'THLCH', 'Co., Ltd.', 'Bangkok, Chiang Mai'),
  market(6, 'asian', 'VN', '+84', 'USD', 'VNSGN', 'Co., Ltd.', 'Hanoi, Da Nang'),
  market(6, 'asian', 'ID', '+62', 'USD', 'IDJKT', 'PT', 'Surabaya, Bandung'),
  market(6, 'english', 'NZ', '+64', 'NZD', 'NZAKL', 'Limited', 'Auckland, Hamilton, Dunedin'),
  market(6, 'arabic', 'AE', '+971', 'USD', 'AEJEA', 'LLC; FZE', 'Dubai, Sharjah'),
  market(6, 'arabic', 'SA', '+966', 'USD', 'SAJED', 'Est.; Co. Ltd.', 'Jeddah, Riyadh'),
  market(6, 'arabic', 'EG', '+20', 'USD', 'EGPSD', 'S.A.E.', 'Cairo, Alexandria'),
  market(6, 'arabic', 'MA', '+212', 'EUR', 'MACAS', 'SARL', 'Casablanca, Tanger'),
  market(6, 'african', 'ZA', '+27', 'USD', 'ZADUR', '(Pty) Ltd', 'Durban, Cape Town'),
  market(6, 'african', 'NG', '+234', 'USD', 'NGAPP', 'Ltd', 'Lagos, Abuja'),
  market(6, 'african', 'KE', '+254', 'USD', 'KEMBA', 'Ltd', 'Nairobi, Mombasa'),
]

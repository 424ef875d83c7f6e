// The texts for the faults and for the parameters of an MKT drive.

#include "drivers/drives/mkt_layout.h"

namespace mkt {
namespace {

/// The faults that the drive reports. The codes 1 to 32 are the bits of its alarm word, counted from 1. The
/// others are its error codes. The fault 0xFF09 says that the safety inputs have cut the motor's torque. Only
/// this fault has flags, by which MKT::ReportFault knows it: while the motor is to have no power, this fault
/// is only a warning.
constexpr TWFerrorRow faults[] = {
    {1, "$u|bit 0: unknown"},
    {2, "$u|bit 1: unknown"},
    {3, "$u|In-rush bus alarm"},
    {4, "$u|Auxiliary voltage alarm"},
    {5, "$u|bit 4: unknown"},
    {6, "$u|STO alarm"},
    {7, "$u|Flash alarm 6"},
    {8, "$u|Flash alarm 7"},
    {9, "$u|bit 8: unknown"},
    {10, "$u|CanBus alarm"},
    {11, "$u|bit 10: unknown"},
    {12, "$u|EtherCat alarm"},
    {13, "$u|bit 12: unknown"},
    {14, "$u|bit 13: unknown"},
    {15, "$u|Unsuported Operation alarm"},
    {16, "$u|Speed Following Error alarm"},
    {17, "$u|Eeprom alarm"},
    {18, "$u|Overcurrent alarm"},
    {19, "$u|Drive temperature alarm"},
    {20, "$u|bit 19: unknown"},
    {21, "$u|Encoder alarm"},
    {22, "$u|I2t drive alarm"},
    {23, "$u|Motor temperature alarm"},
    {24, "$u|bit 23: unknown"},
    {25, "$u|Min voltage alarm"},
    {26, "$u|bit 25: unknown"},
    {27, "$u|bit 26: unknown"},
    {28, "$u|bit 27: unknown"},
    {29, "$u|Overvoltage alarm"},
    {30, "$u|Following error alarm"},
    {31, "$u|Limit switch alarm"},
    {32, "$u|bit 31: unknown"},
    {0x2200, "$u|Brake overcurrent"},
    {0x2310, "$u|Overcurrent"},
    {0x2300, "$u|I2t drive"},
    {0x3000, "$u|Regenerative resistance"},
    {0x3001, "$u|Pre-alarm recovery"},
    {0x3002, "$u|In-rush bus"},
    {0x3003, "$u|Auxiliary voltage"},
    {0x3200, "$u|Power voltage out of range"},
    {0x4200, "$u|Drive temperature"},
    {0x4201, "$u|Motor temperature"},
    {0x4202, "$u|PCB temperature"},
    {0x5520, "$u|Flash alarm"},
    {0x5530, "$u|Eeprom alarm"},
    {0x6320, "$u|Parameter out of range"},
    {0x7000, "$u|Mechanical brake"},
    {0x7300, "$u|Hall alarm"},
    {0x7303, "$u|Resolver temperature"},
    {0x7305, "$u|Encoder alarm"},
    {0x8000, "$u|Limit switch"},
    {0x8130, "$u|CanBus alarm"},
    {0x8611, "$u|Following error"},
    {0xFF00, "$u|Homing error"},
    {0xFF07, "$u|Nstop alarm"},
    {0xFF08, "$u|Pstop alarm"},
    {faultSafeTorqueOff, "$u|Power requested while STO active", errorContinueButton},
};

/// The objects that a dictionary holds. Their names stand in dumps, and in the error when the drive refuses a
/// value of its dictionary.
constexpr TWFsdoName parameters[] = {
    {0x3014, 0, "[fair]"},
    {0x3017, 0, "[kps] profile velocity"},
    {0x3018, 0, "[kis] profile velocity"},
    {0x3019, 0, "[kds] profile velocity"},
    {0x301A, 0, "[kfbfs] profile velocity"},
    {0x301B, 0, "[kPDfs] profile velocity"},
    {0x301F, 0, "[MaxSpeed]"},
    {0x3026, 0, "[KPDpos] profile position"},
    {0x3027, 0, "[KPSpos] profile position"},
    {0x3029, 0, "[KFFpos] profile position"},
    {0x302A, 0, "[PosErr] max allowed positioning error"},
    {0x302C, 0, "[PosCnt] equal to polarity position"},
    {0x3045, 0, "[COMAND]"},
    {0x3046, 0, "[configreg]"},
    {0x3047, 0, "[modeofop] operating mode"},
    {0x3049, 0, "[setswio] set digital I/O"},
    {0x304A, 0, "[resetswio] reset digital I/O"},
    {0x3057, 0, "[in3_set] digital IN 3 function"},
    {0x3068, 0, "[in2_set] digital IN 2 function"},
    {0x30B0, 0, "[in1_set] digital IN 1 function"},
    {0x3080, 0, "[in2_val] impostazione_ingr_dig_2 (secondo me dovrebbe essere ro)"},
    {0x3081, 0, "[in3_val] impostazione_ingr_dig_3\t(secondo me dovrebbe essere ro)"},
    {0x307D, 0, "[out1_set]\u00A0digital OUT 1 function"},
    {0x6007, 0, "Abort connection option code"},
    {0x605A, 0, "Quick stop option code"},
    {0x605B, 0, "Shutdown option code"},
    {0x605C, 0, "Disable operation option code"},
    {0x605D, 0, "Halt option code"},
    {0x607E, 0, "Polarity"},
    {0x6067, 0, "Position Window"},
    {0x6068, 0, "Position Window Time"},
    {0x6098, 0, "Homing method"},
};

}  // namespace

std::span<const TWFerrorRow> Faults() {
  return faults;
}

std::span<const TWFsdoName> Parameters() {
  return parameters;
}

}  // namespace mkt
